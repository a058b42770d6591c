import type { TerminalBlock } from '@shared/contract/terminals.ts'

/** A command of a shell, with what the page holds of its output. */
export interface HeldTerminalBlock extends TerminalBlock {
  /** Joined, the output from `bytesStart` to `bytesEnd`. */
  bytes: Uint8Array[]
  bytesStart: number
  bytesEnd: number
  /** Rises whenever the block or its held output changes. */
  revision: number
}

export function blockDurationMs({
  startedAt,
  endedAt,
}: Pick<TerminalBlock, 'startedAt' | 'endedAt'>): number | null {
  return startedAt === null || endedAt === null ? null : endedAt - startedAt
}

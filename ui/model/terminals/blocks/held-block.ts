import type { TerminalBlock } from '@shared/contract/terminals.ts'

/** A command of a shell, with what the page holds of its output. */
export interface HeldTerminalBlock extends TerminalBlock {
  /** Joined, the output from `bytesStart` to `bytesEnd`, and before that perhaps what stands for lines that were left out. */
  bytes: Uint8Array[]
  bytesStart: number
  bytesEnd: number
  /** The number of the first chunk in `bytes`: who reads along knows by it which are new, whatever is added or dropped before. */
  firstChunk: number
  /** How often lines were left out, which must be fetched to have all rows. */
  gaps: number
  /** How often earlier output was put before the rest: who reads along begins anew. */
  prepended: number
  /** The first chunk stands for such lines. */
  hasStandIn: boolean
  /** Rises whenever the block or its held output changes. */
  revision: number
}

export function blockDurationMs({
  startedAt,
  endedAt,
}: Pick<TerminalBlock, 'startedAt' | 'endedAt'>): number | null {
  return startedAt === null || endedAt === null ? null : endedAt - startedAt
}

/** Whether some of the output that the backend keeps must be fetched to have all. */
export function isBlockOutputIncomplete(block: HeldTerminalBlock): boolean {
  const { bytesStart, bytesEnd, outputStart, outputEnd, retainedStart } = block
  const kept = Math.max(outputStart, retainedStart)
  if (outputEnd !== null && kept >= outputEnd) return false
  return bytesStart === bytesEnd || bytesStart > kept || (outputEnd !== null && bytesEnd < outputEnd)
}

import type { TerminalBlock } from '@shared/contract/terminals.ts'

/** A block: a command of a shell with its output, as far as the page holds that. */
export interface HeldTerminalBlock extends TerminalBlock {
  /**
   * Chunks of the output from `bytesStart` to `bytesEnd`. With `hasStandIn`, the first chunk stands for omitted lines before it.
   */
  bytes: Uint8Array[]
  bytesStart: number
  bytesEnd: number
  /** Running number of the first chunk in `bytes`. Readers find new chunks by it after others were added or dropped in front. */
  firstChunk: number
  /** Increases when lines are missing or wrong, so that readers must fetch the output. */
  gaps: number
  /** Increases when earlier output is added in front, so that readers start over. */
  prepended: number
  /** The first chunk stands for omitted lines. */
  hasStandIn: boolean
  /** Increases whenever the block or its held output changes. */
  revision: number
}

export function blockDurationMs({
  startedAt,
  endedAt,
}: Pick<TerminalBlock, 'startedAt' | 'endedAt'>): number | null {
  return startedAt === null || endedAt === null ? null : endedAt - startedAt
}

/** Whether the backend keeps more of the output than the page holds. */
export function isBlockOutputIncomplete(block: HeldTerminalBlock): boolean {
  const { bytesStart, bytesEnd, outputStart, outputEnd, retainedStart } = block
  const kept = Math.max(outputStart, retainedStart)
  if (outputEnd !== null && kept >= outputEnd) return false
  return bytesStart === bytesEnd || bytesStart > kept || (outputEnd !== null && bytesEnd < outputEnd)
}

import type { TurnCompletionStats } from '@shared/ai/session-records.ts'

export interface TimeShare {
  key: 'tools' | 'thinking' | 'writing' | 'other'
  label: string
  ms: number
  /** CSS class for the colour of the legend and the bar. */
  swatch: string
}
const LEAST_OTHER_MS = 1000

/** How the duration of a run divides into tools, thinking and writing; empty when the agent doesn't report it. */
export function turnTimeShares(stats: TurnCompletionStats): TimeShare[] {
  const { durationMs, messageGenerationDurationMs, thinkingDurationMs, toolCallsDurationMs } = stats
  const told = [toolCallsDurationMs, thinkingDurationMs, messageGenerationDurationMs]
  if (told.every(ms => ms === undefined || ms === null)) return []
  const [tools = 0, thinking = 0, writing = 0] = told.map(ms => ms ?? 0)
  const shares: TimeShare[] = [
    { key: 'tools', label: 'Tools', ms: tools, swatch: 'bg-primary' },
    { key: 'thinking', label: 'Thinking', ms: thinking, swatch: 'bg-warning' },
    { key: 'writing', label: 'Writing', ms: writing, swatch: 'bg-success' },
  ]
  const other = Math.max(0, durationMs - tools - thinking - writing)
  if (other >= LEAST_OTHER_MS) shares.push({ key: 'other', label: 'Other', ms: other, swatch: 'bg-accented' })
  return shares.some(({ ms }) => ms > 0) ? shares : []
}

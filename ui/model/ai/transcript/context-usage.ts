import type { AiTurn } from '@shared/ai/session-records.ts'
import { formatCompactCount } from '../../app/texts/formats.ts'
import { toolCallInputValue } from '../ui-message.ts'

export interface ContextUsage {
  /** Null when the agent doesn't report it. */
  contextUsedTokens: number | null | undefined
  contextSize: number | null | undefined
  outputTokens: number
  turns: readonly AiTurn[]
}

function jsonLength(value: unknown): number {
  if (value === null || value === undefined) return 0
  if (typeof value === 'string') return value.length
  try {
    return JSON.stringify(value)?.length ?? 0
  } catch {
    return 0
  }
}
/** Characters of the running turn, whose tokens the agent hasn't counted yet. */
function streamedCharacterCount(turns: readonly AiTurn[]): number {
  const last = turns.findLast(({ role }) => role === 'assistant')
  if (!last?.streaming) return 0
  return last.items.reduce((sum, item) => {
    if (item.kind === 'text' || item.kind === 'reasoning') return sum + item.segment.text.length
    if (item.kind !== 'tool') return sum
    return sum + jsonLength(toolCallInputValue(item.call)) + jsonLength(item.call.output)
  }, 0)
}

/** Fill level of the context window. Without numbers from the agent, tokens are estimated at four characters each. */
export function contextUsageText({
  contextSize,
  contextUsedTokens,
  outputTokens,
  turns,
}: ContextUsage): string | null {
  if (typeof contextUsedTokens === 'number') {
    const used = formatCompactCount(contextUsedTokens)
    if (!contextSize || contextSize <= 0) return `${used} tokens`
    const percent = Math.round((contextUsedTokens / contextSize) * 100)
    return `${used} / ${formatCompactCount(contextSize)} · ${percent}%`
  }
  const estimate = outputTokens + Math.floor(streamedCharacterCount(turns) / 4)
  return estimate > 0 ? `~${formatCompactCount(estimate)} tokens` : null
}

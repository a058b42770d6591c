export interface TokenCounts {
  inputTokens: number
  /** Includes tokens that came from a cache. Some agents don't count them as input. */
  allInputTokens: number
  outputTokens: number
  thoughtTokens: number
  cachedReadTokens: number
  cachedWriteTokens: number
}
export interface TurnUsage extends TokenCounts {
  /** The models that have answered, if the agent names them. An agent may choose a model by itself. */
  models: ({ model: string } & TokenCounts)[]
}

type Fields = Record<string, unknown>
const fieldsOf = (value: unknown): Fields | null =>
  typeof value === 'object' && value !== null ? (value as Fields) : null
/** Reads the numbers of tokens, for which agents use different names. */
function readCounts(told: Fields): TokenCounts {
  const count = (...names: string[]) => {
    const found = names.map(name => told[name]).find(value => typeof value === 'number' && value > 0)
    return (found as number | undefined) ?? 0
  }
  const inputTokens = count('inputTokens', 'input_tokens')
  const outputTokens = count('outputTokens', 'output_tokens')
  return {
    inputTokens,
    allInputTokens: Math.max(inputTokens, count('totalTokens') - outputTokens),
    outputTokens,
    thoughtTokens: count('thoughtTokens', 'reasoningOutputTokens'),
    cachedReadTokens: count('cachedReadTokens', 'cachedInputTokens'),
    cachedWriteTokens: count('cachedWriteTokens', 'cacheWriteInputTokens'),
  }
}

/** Reads what a turn has used, as the agent reports it at the turn's end. Null if it reports nothing. */
export function readUsage({ _meta, usage }: { _meta?: unknown; usage?: unknown }): TurnUsage | null {
  const quota = fieldsOf(fieldsOf(_meta)?.quota)
  const all = fieldsOf(usage) ?? fieldsOf(quota?.token_count)
  if (!all) return null
  const told = Array.isArray(quota?.model_usage) ? (quota.model_usage as unknown[]) : []
  const models = told.flatMap(entry => {
    const { model, token_count: counts } = fieldsOf(entry) ?? {}
    return typeof model === 'string' && model ? [{ model, ...readCounts(fieldsOf(counts) ?? {}) }] : []
  })
  return { ...readCounts(all), models }
}

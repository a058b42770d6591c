import { baseAgentId } from '@shared/agent-ids.ts'
import type { TurnUsage } from '../agents/agent-session.ts'

/** Whose models an agent uses, where it doesn't say so with their names. */
const MAKERS: Readonly<Record<string, string>> = {
  'claude-acp': 'anthropic',
  'codex-acp': 'openai',
  gemini: 'google',
  'gemini-cli': 'google',
}
/** "gpt-5.2-codex[high]" and "gpt-5.2-codex/high" are one model at one price. */
const cleanModel = (model: string) => model.replace(/[[/](?:none|minimal|low|medium|high|xhigh)\]?$/, '')

/** What a turn would cost at the maker's own prices, in US dollars; null for models whose price isn't known. */
export async function estimateCost(
  agentId: string,
  model: string | null,
  { cachedReadTokens, cachedWriteTokens, allInputTokens, outputTokens }: TurnUsage,
): Promise<number | null> {
  if (!model || allInputTokens + outputTokens === 0) return null
  // A long list that most starts of the program don't need.
  const { calcPrice } = await import('@pydantic/genai-prices')
  const usage = {
    input_tokens: allInputTokens,
    cache_read_tokens: cachedReadTokens,
    cache_write_tokens: cachedWriteTokens,
    output_tokens: outputTokens,
  }
  const providerId = MAKERS[baseAgentId(agentId)]
  return calcPrice(usage, cleanModel(model), providerId ? { providerId } : {})?.total_price ?? null
}

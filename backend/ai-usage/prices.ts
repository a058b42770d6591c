import { baseAgentId } from '@shared/agent-ids.ts'
import type { TokenCounts, TurnUsage } from '../agents/turn-usage.ts'

interface Maker {
  providerId: string
  /** What most people use, at today's price. All models of the maker are named like it. */
  main: string
}
const GOOGLE: Maker = { providerId: 'google', main: 'gemini-3.1-pro-preview' }
/** Whose models an agent uses, where it doesn't say so with their names. */
const MAKERS: Readonly<Record<string, Maker>> = {
  'claude-acp': { providerId: 'anthropic', main: 'claude-opus-5-5' },
  'codex-acp': { providerId: 'openai', main: 'gpt-5.5' },
  gemini: GOOGLE,
  'gemini-cli': GOOGLE,
}
/** "gpt-5.2-codex[high]" and "gpt-5.2-codex/high" are one model at one price. */
const cleanModel = (model: string) =>
  model.replace(/[[/](?:none|minimal|low|medium|high|xhigh|max|ultra)\]?$/, '')
const familyOf = (model: string) => /^[a-z]+-/.exec(model)?.[0]

/** Whether a budget can count new models of an agent all the same. */
export const hasKnownMaker = (agentId: string): boolean => baseAgentId(agentId) in MAKERS

export interface EstimatedCost {
  /** At the maker's own prices, in US dollars; null for models whose price isn't known. */
  costUsd: number | null
  /** For a budget, which can't wait until a new model has its price: it counts like the maker's main one. */
  budgetUsd: number
}

/** What a turn would cost by its tokens. `chosen`: the model that the person chose, if the agent names none. */
export async function estimateCost(
  agentId: string,
  chosen: string | null,
  usage: TurnUsage,
): Promise<EstimatedCost> {
  const sizeOf = ({ allInputTokens, outputTokens }: TokenCounts) => allInputTokens + outputTokens
  const { models } = usage
  const model = models[0]?.model ?? chosen
  if (!model || sizeOf(usage) === 0) return { costUsd: null, budgetUsd: 0 }
  // A long list that most starts of the program don't need.
  const { calcPrice } = await import('@pydantic/genai-prices')
  const maker = MAKERS[baseAgentId(agentId)]
  const priceOf = (name: string, counts: TokenCounts): number | null => {
    const tokens = {
      input_tokens: counts.allInputTokens,
      cache_read_tokens: counts.cachedReadTokens,
      cache_write_tokens: counts.cachedWriteTokens,
      output_tokens: counts.outputTokens,
    }
    return calcPrice(tokens, name, maker ? { providerId: maker.providerId } : {})?.total_price ?? null
  }
  // Some agents tell of each model what it used since the session began.
  const isOfTurn = models.reduce((sum, part) => sum + sizeOf(part), 0) === sizeOf(usage)
  const parts = isOfTurn ? models : [{ ...usage, model }]
  const sum: EstimatedCost = { costUsd: 0, budgetUsd: 0 }
  for (const part of parts) {
    const name = cleanModel(part.model)
    const cost = priceOf(name, part)
    const isNew = cost === null && !!maker && familyOf(name) === familyOf(maker.main)
    sum.costUsd = cost === null || sum.costUsd === null ? null : sum.costUsd + cost
    sum.budgetUsd += (isNew ? priceOf(maker.main, part) : cost) ?? 0
  }
  return sum
}

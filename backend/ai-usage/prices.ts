import { baseAgentId } from '@shared/agent-ids.ts'
import type { TokenCounts, TurnUsage } from '../agents/turn-usage.ts'

interface Maker {
  providerId: string
  /** The maker's most used model. Its name shows how all models of the maker are named. */
  main: string
}
const GOOGLE: Maker = { providerId: 'google', main: 'gemini-3.1-pro-preview' }
/** The maker of an agent's models, because model names may be ambiguous. */
const MAKERS: Readonly<Record<string, Maker>> = {
  'claude-acp': { providerId: 'anthropic', main: 'claude-opus-5-5' },
  'codex-acp': { providerId: 'openai', main: 'gpt-5.5' },
  gemini: GOOGLE,
  'gemini-cli': GOOGLE,
}
/** Removes the effort: "gpt-5.2-codex[high]" and "gpt-5.2-codex/high" have the same price. */
const cleanModel = (model: string) =>
  model.replace(/[[/](?:none|minimal|low|medium|high|xhigh|max|ultra)\]?$/, '')
const familyOf = (model: string) => /^[a-z]+-/.exec(model)?.[0]

/** Whether the cost of new models can be estimated for budgets. */
export const hasKnownMaker = (agentId: string): boolean => baseAgentId(agentId) in MAKERS

export interface EstimatedCost {
  /** In US dollars, by the maker's price list; null for unknown models. */
  costUsd: number | null
  /** The amount for budgets. A new model without a price counts like the maker's main model. */
  budgetUsd: number
}

/** The cost of a turn by its tokens. `chosen` is the person's model, used if the agent reports none. */
export async function estimateCost(
  agentId: string,
  chosen: string | null,
  usage: TurnUsage,
): Promise<EstimatedCost> {
  const sizeOf = ({ allInputTokens, outputTokens }: TokenCounts) => allInputTokens + outputTokens
  const { models } = usage
  const model = models[0]?.model ?? chosen
  if (!model || sizeOf(usage) === 0) return { costUsd: null, budgetUsd: 0 }
  // Imported on demand: the price list is long, and most starts don't need it.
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
  // Some agents report each model's usage since the session's start. Then the turn's total is used.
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

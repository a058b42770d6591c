import { baseAgentId } from '@shared/agent-ids.ts'
import type { AgentModelInfo } from '@shared/ai/agent-options.ts'
import type { TokenCounts, TurnUsage } from '../agents/turn-usage.ts'

interface Maker {
  providerId: string
  /** The model of this maker that is used most. The names of its other models begin in the same way. */
  main: string
}
const GOOGLE: Maker = { providerId: 'google', main: 'gemini-3.1-pro-preview' }
/** The maker of each agent's models. Needed because two makers may have models with similar names. */
const MAKERS: Readonly<Record<string, Maker>> = {
  'claude-acp': { providerId: 'anthropic', main: 'claude-opus-5-5' },
  'codex-acp': { providerId: 'openai', main: 'gpt-5.5' },
  gemini: GOOGLE,
  'gemini-cli': GOOGLE,
}
/** Removes the effort from a model's name. "gpt-5.2-codex[high]" and "gpt-5.2-codex/high" have the same price as without it. */
export const cleanModel = (model: string) =>
  model.replace(/[[/](?:none|minimal|low|medium|high|xhigh|max|ultra)\]?$/, '')
const familyOf = (model: string) => /^[a-z]+-/.exec(model)?.[0]

/** Tells if the cost of a model can be estimated even if it isn't in the list of prices. */
export const hasKnownMaker = (agentId: string): boolean => baseAgentId(agentId) in MAKERS

export type FindPrice = (model: string) => Pick<AgentModelInfo, 'inputPrice' | 'outputPrice'> | null
/** Loads the list of prices, to look up those of an agent's models: in US dollars for a million tokens. */
export async function loadPrices(agentId: string): Promise<FindPrice> {
  const { calcPrice } = await import('@pydantic/genai-prices')
  const maker = MAKERS[baseAgentId(agentId)]
  // Computed for few tokens, because some models cost more in long conversations.
  const usage = { input_tokens: 1000, output_tokens: 1000 }
  const known = new Map<string, ReturnType<FindPrice>>()
  return model => {
    const name = cleanModel(model)
    if (known.has(name)) return known.get(name)!
    // Agents for models of several makers name the maker first.
    const [, providerId = maker?.providerId, id = name] = (!maker && /^([^/]+)\/(.+)$/.exec(name)) || []
    const found = providerId ? calcPrice(usage, id, { providerId }) : null
    const price = found && { inputPrice: found.input_price * 1000, outputPrice: found.output_price * 1000 }
    known.set(name, price)
    return price
  }
}

export interface EstimatedCost {
  /** Cost in US dollars, by the maker's list of prices. Null if the model isn't in it. */
  costUsd: number | null
  /** Cost that counts towards budgets. If the model has no known price, that of the maker's main model is used. */
  budgetUsd: number
}

/**
 * Estimates what a turn has cost, by its tokens. `chosen` is the model that the person has chosen. It is used if the agent names
 * none.
 */
export async function estimateCost(
  agentId: string,
  chosen: string | null,
  usage: TurnUsage,
): Promise<EstimatedCost> {
  const sizeOf = ({ allInputTokens, outputTokens }: TokenCounts) => allInputTokens + outputTokens
  const { models } = usage
  const model = models[0]?.model ?? chosen
  if (!model || sizeOf(usage) === 0) return { costUsd: null, budgetUsd: 0 }
  // Loads the list of prices only now, because it is long and most starts don't need it.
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
  // Some agents report what each model has used since the session's start. Then the total of the turn is used.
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

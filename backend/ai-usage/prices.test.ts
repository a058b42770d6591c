import { expect, test } from 'vitest'
import { readUsage } from '../agents/turn-usage.ts'
import { estimateCost, loadPrices } from './prices.ts'

const usage = { inputTokens: 1_000_000, totalTokens: 1_000_000 }
test.each([
  ['codex-acp', 'gpt-5-codex[high]', 1.25, 1.25],
  ['codex-acp', 'gpt-5-codex/medium', 1.25, 1.25],
  ['gemini', 'gemini-2.5-flash', 0.3, 0.3],
  ['other', 'a model of somebody', null, 0],
  ['codex-acp', 'a model of somebody', null, 0],
  ['codex-acp', null, null, 0],
  // The list of prices doesn't have this model yet.
  ['codex-acp', 'gpt-99-next[max]', null, 10],
])('%s with %s costs what its maker asks, or is unknown', async (agent, model, costUsd, budgetUsd) => {
  expect(await estimateCost(agent, model, readUsage({ usage })!)).toEqual({ costUsd, budgetUsd })
})

test.each([
  ['codex-acp', 'gpt-5-codex[high]', { inputPrice: 1.25, outputPrice: 10 }],
  ['opencode', 'openai/gpt-5-codex', { inputPrice: 1.25, outputPrice: 10 }],
  // Nobody knows whose model this is, or what the agent asks for it.
  ['other', 'gpt-5-codex', null],
])('a million tokens of %s with %s have a listed price, or none', async (agent, model, price) => {
  expect((await loadPrices(agent))(model)).toEqual(price)
})

test.each([
  // This agent reports its tokens only as metadata, with the model that it has chosen.
  [undefined, [['gemini-2.5-flash', { input_tokens: 1_000_000, output_tokens: 0 }]], 0.3],
  [
    { inputTokens: 2_000_000 },
    [
      ['gemini-2.5-flash', { input_tokens: 1_000_000 }],
      ['gemini-2.5-pro', { input_tokens: 1_000_000 }],
    ],
    2.8,
  ],
  // This agent's metadata contains the total since the session's start, which must not be used for a single turn.
  [usage, [['gemini-2.5-flash', { totalTokens: 5_000_000 }]], 0.3],
] as const)('what %o and %o cost', async (told, models, cost) => {
  const [, tokenCount] = models[0]
  const modelUsage = models.map(([model, counts]) => ({ model, token_count: counts }))
  const quota = { token_count: tokenCount, model_usage: modelUsage }
  const { costUsd } = await estimateCost('gemini', null, readUsage({ usage: told, _meta: { quota } })!)
  expect(costUsd).toBeCloseTo(cost)
})

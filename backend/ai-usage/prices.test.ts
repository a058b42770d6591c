import { expect, test } from 'vitest'
import { estimateCost } from './prices.ts'

const usage = {
  inputTokens: 1_000_000,
  allInputTokens: 1_000_000,
  outputTokens: 0,
  thoughtTokens: 0,
  cachedReadTokens: 0,
  cachedWriteTokens: 0,
}
test.each([
  ['codex-acp', 'gpt-5-codex[high]', 1.25],
  ['codex-acp', 'gpt-5-codex/medium', 1.25],
  ['gemini', 'gemini-2.5-flash', 0.3],
  ['other', 'a model of somebody', null],
  ['codex-acp', null, null],
])('%s with %s costs what its maker asks, or is unknown', async (agent, model, cost) => {
  expect(await estimateCost(agent, model, usage)).toBe(cost)
})

/*
 * Checks the way from an agent's options to the items of the palette: merging levels, scoring a
 * query, and the order of sections and groups. The palette tests compare item ids, which show both
 * the kind of an item and its place. The tables at the end cover the short texts for context sizes
 * and prices.
 */
import type { AgentConfigOption, AgentSelectOption } from '@shared/ai/agent-options.ts'
import { expect, test } from 'vitest'
import {
  collectModelEntries,
  formatContextTokens,
  formatModelPrice,
  modelEntryRows,
} from './model-entries.ts'
import {
  buildModelPaletteItems,
  modelPaletteGroups,
  type ModelPaletteOptions,
  queryMatchScore,
} from './model-palette.ts'

/**
 * A plain string stands for an option whose name equals its value.
 */
const models = (...options: (AgentSelectOption | string)[]): AgentConfigOption[] => [
  {
    id: 'model',
    name: 'Model',
    category: 'model',
    currentValue: '',
    selectOptions: {
      type: 'ungrouped',
      options: options.map(option => (typeof option === 'string' ? { value: option, name: option } : option)),
    },
  },
]

test('options of one model with different reasoning levels become one entry, the plain model first', () => {
  // The plain option comes last on purpose: it must still supply the context size and the first
  // row, while the levels keep their listed order.
  const [entry, other, ...rest] = collectModelEntries(
    'opencode',
    models(
      { value: 'openai/gpt-5/low', name: 'OpenAI/GPT-5 (low)' },
      { value: 'openai/gpt-5/high', name: 'OpenAI/GPT-5 (High)' },
      { value: 'openai/gpt-5', name: 'OpenAI/GPT-5', maxContextTokens: 4e5 },
      'router/qwen/large',
    ),
  )
  expect(rest).toEqual([])
  expect(entry).toMatchObject({
    name: 'GPT-5',
    provider: 'openai',
    providerLabel: 'OpenAI',
    contextTokens: 4e5,
  })
  expect(modelEntryRows('opencode', 'Open', entry!).map(({ label, value }) => [label, value])).toEqual([
    ['Open/openai/gpt-5', 'openai/gpt-5'],
    ['Open/openai/gpt-5 (low)', 'openai/gpt-5/low'],
    ['Open/openai/gpt-5 (high)', 'openai/gpt-5/high'],
  ])
  // "large" is no reasoning level, so it stays in the model id.
  expect(other).toMatchObject({ provider: 'router', modelId: 'qwen/large', variants: [] })
})

// "gpt" starts a word at index 13, hence 100 - 13 = 87. "gpt5" occurs only with a gap, which gives
// the fixed 10. "gp5" has a gap as well but is too short for that, and "gt5x" has a character that
// the model id lacks.
test.each([
  ['gpt', 'codex openai/gpt-5', 87],
  ['gpt nano', 'codex openai/gpt-5', null],
  ['gt5x', 'codex openai/gpt-5', null],
  ['gpt5', 'codex openai/gpt-5', 10],
  ['gp5', 'codex openai/gpt-5', null],
])('the query %s scores in %s %s', (query, text, score) => {
  expect(queryMatchScore(query, text, 'gpt-5')).toBe(score)
})

test('lists favorites, then recent models, each once, and finds an agent without models by its name', () => {
  const agent = { available: true, unavailableReason: null }
  // Null options mean that the agent wasn't asked yet, which gives Beta a status item. Gamma's
  // empty list is an answer, so it has none.
  const groups = modelPaletteGroups([
    { ...agent, agentId: 'a', label: 'Alpha', configOptions: models('m1', 'm2') },
    { ...agent, agentId: 'b', label: 'Beta', configOptions: null },
    { ...agent, agentId: 'c', label: 'Gamma', configOptions: [] },
  ])
  // "gone" isn't offered by the agent and must be skipped. "m2" is in both lists and must appear
  // only among the favorites.
  const options: ModelPaletteOptions = {
    query: '',
    favorites: { a: ['m2', 'gone'] },
    recents: { a: ['m2', 'm1'] },
    globalDefault: { label: 'Global default', agentId: 'a' },
    agentDefaultLabel: 'Default model',
    probing: {},
    errors: {},
  }
  const ids = (change: Partial<ModelPaletteOptions> = {}) =>
    buildModelPaletteItems(groups, { ...options, ...change })
      .map(({ id }) => id)
      .join(' ')
  expect(ids()).toBe(
    'global-default section:favorite favorite:a:m2 section:recent recent:a:m1 ' +
      'header:a default:a model:a:m1 model:a:m2 header:b default:b status:b header:c default:c',
  )
  // "m2" doesn't match the agent's name, so the agent's default is hidden here, while "alp" below
  // keeps it.
  expect(ids({ query: 'alpha m2' })).toBe('header:a model:a:m2')
  expect(ids({ query: 'beta' })).toBe('header:b default:b status:b')
  expect(ids({ query: 'alp' })).toBe('header:a default:a model:a:m1 model:a:m2')
})

test.each([
  [200_000, '200k'],
  [1_000_000, '1m'],
  [1_500_000, '1.5m'],
  [10_500_000, '11m'],
  [0, null],
])('%i tokens are %s', (count, text) => expect(formatContextTokens(count)).toBe(text))
test.each([
  [0, null, 'free'],
  [3, 15, '$3/15'],
  [0.075, 0.3, '$0.075/0.3'],
  [1234, null, '$1230/0'],
  [null, null, null],
])('a price of %s and %s is %s', (inputPrice, outputPrice, text) => {
  expect(formatModelPrice({ inputPrice, outputPrice })).toBe(text)
})

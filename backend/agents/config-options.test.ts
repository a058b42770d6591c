import { expect, test } from 'vitest'
import { listSelectOptions } from '@shared/ai/agent-options.ts'
import {
  type AgentSettings,
  findOptionChanges,
  toConfigOptions,
  withAskingMode,
  withPrices,
} from './config-options.ts'

const select = (id: string, category: string | null, currentValue: string, ...values: string[]) => ({
  id,
  name: id,
  category,
  type: 'select' as const,
  currentValue,
  options: values.map(value => ({ value, name: value })),
})
const modes = {
  currentModeId: 'plan',
  availableModes: ['default', 'yolo', 'plan'].map(id => ({ id, name: id })),
}
const models = {
  currentModelId: 'a',
  availableModels: ['a', 'b'].map(modelId => ({ modelId, name: modelId })),
}
const apart = toConfigOptions(undefined, modes, models)
const ownPlan = toConfigOptions([
  select('mode', 'mode', 'agent', 'read-only', 'agent'),
  select('collaboration_mode', null, 'default', 'default', 'plan'),
]).map(option => withAskingMode(option, 'read-only'))

const twins = toConfigOptions([select('model', 'model', 'opus', 'opus', 'opus[1m]', 'haiku')])
const named = toConfigOptions([
  {
    ...select('model', 'model', 'small'),
    options: [
      { value: 'small', name: 'Small' },
      { value: 'large-5', name: 'Large' },
    ],
  },
])
const changed = twins.map(option => ({ ...option, currentValue: 'haiku', defaultValue: 'opus' }))
const address = 'https://agent.example/modes#'
const withSwitch = (allowAll: string) =>
  toConfigOptions([
    select('mode', 'mode', `${address}agent`, `${address}agent`, `${address}plan`),
    select('allow_all', 'permissions', allowAll, 'on', 'off'),
  ]).map(option => withAskingMode(option, `${address}agent`))
const addressed = withSwitch('off')

test.each<[string, typeof apart, Partial<AgentSettings>, string | null, Record<string, string>]>([
  ['a model that is listed apart', apart, { model: 'b', mode: 'plan' }, null, { 'session-model': 'b' }],
  ['back from planning to what was before', apart, {}, 'yolo', { 'session-mode': 'yolo' }],
  ['back from planning without a memory', apart, {}, null, { 'session-mode': 'default' }],
  [
    'back from planning to what was chosen',
    apart,
    { permissionMode: 'yolo' },
    'default',
    { 'session-mode': 'yolo' },
  ],
  [
    'a plan mode of its own, and keeps the rights for what follows the plan',
    ownPlan,
    { mode: 'plan', permissionMode: 'agent' },
    null,
    { collaboration_mode: 'plan' },
  ],
  [
    'a plan mode of its own, and asks where only a plan is wanted',
    ownPlan,
    { mode: 'plan', permissionMode: 'agent', automatedReadOnly: true },
    null,
    { collaboration_mode: 'plan', mode: 'read-only' },
  ],
  ['a plan mode named by an address', addressed, { mode: 'plan' }, null, { mode: `${address}plan` }],
  ['to asking first', ownPlan, { permissionMode: 'asks-first' }, null, { mode: 'read-only' }],
  ['full access by a switch', addressed, { permissionMode: 'fullAccess' }, null, { allow_all: 'on' }],
  [
    'to a mode that asks, although the agent was told to allow all',
    withSwitch('on'),
    { permissionMode: `${address}agent` },
    null,
    { allow_all: 'off' },
  ],
  ['a model by the name that people see', named, { model: 'Large' }, null, { model: 'large-5' }],
  ['to more memory', twins, { extendedContext: true }, null, { model: 'opus[1m]' }],
  ['a model without more memory', twins, { model: 'haiku', extendedContext: true }, null, { model: 'haiku' }],
  ['back to what the agent had', changed, {}, null, { model: 'opus' }],
  ['nothing', ownPlan, { model: 'x', effort: 'high' }, null, {}],
])('changes %s', (_, options, settings, beforePlan, expected) => {
  const usual = { model: null, effort: null, speed: null, mode: 'agent', permissionMode: null } as const
  const changes = findOptionChanges(options, { ...usual, ...settings }, beforePlan)
  expect(Object.fromEntries(changes.map(({ option, value }) => [option.id, value]))).toEqual(expected)
})

test('models have the prices that the agent tells, or else those of the list', () => {
  const option = {
    ...select('model', 'model', 'a'),
    options: [
      { value: 'a', name: 'A', description: 'Best for hard work · $5/$25 per Mtok' },
      { value: 'b[high]', name: 'B (high)' },
      { value: 'c', name: 'C', _meta: { provider: 'maker', contextLimit: 64_000 } },
    ],
  }
  const [known] = toConfigOptions([option]).map(found =>
    withPrices(found, model => (model === 'c' ? null : { inputPrice: 1, outputPrice: 2 })),
  )
  expect(listSelectOptions(known)).toMatchObject([
    { modelInfo: { inputPrice: 5, outputPrice: 25 } },
    { modelInfo: { reasoning: true, inputPrice: 1, outputPrice: 2 } },
    { modelInfo: { provider: 'maker' }, maxContextTokens: 64_000 },
  ])
})

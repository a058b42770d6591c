/*
 * Tests the helpers around agents and their settings: profile ids, context sizes, permission modes
 * and labels. Most cases share one list of options with grouped models and ungrouped modes, so
 * both shapes of a list are read. The options carry flags that override what their values alone
 * would mean, and the expectations depend on them.
 */
import { ASKS_FIRST } from '@shared/ai-modes.ts'
import { expect, test } from 'vitest'
import { buildAgentProfileId, parseAgentProfileId } from '@shared/agent-ids.ts'
import type { AgentConfigOption, AgentSelectOption } from '@shared/ai/agent-options.ts'
import { findAgent, formatAgentModelDetail, formatAgentModelLabel } from '../../agents/agents.ts'
import { contextWindowTokens } from './models.ts'
import {
  isAutoAcceptPermissionMode,
  nextPermissionMode,
  permissionModeFor,
  permissionModeName,
  permissionModeOptions,
} from './permission-modes.ts'

// An id that doesn't split into a base and one valid profile is kept whole as the agent: here the
// base is empty, the profile has a space and capitals, or there are two separators.
test.each([
  ['claude-acp#work', 'claude-acp', 'work'],
  ['#x', '#x', null],
  ['a#Bad Slug', 'a#Bad Slug', null],
  ['a#b#c', 'a#b#c', null],
])('the id %s consists of the agent %s and the profile %s', (id, base, profile) => {
  expect(parseAgentProfileId(id)).toEqual({ base, profile })
})
// Letters become lower case, and spaces and underscores become hyphens. Null is returned when no
// usable character is left, when the name has 33 letters, or when the base already is a profile
// id.
test('makes a profile id from the name that was entered', () => {
  expect(buildAgentProfileId('claude-acp', ' My Work_Account! ')).toBe('claude-acp#my-work-account')
  expect(buildAgentProfileId('claude-acp', '!?')).toBeNull()
  expect(buildAgentProfileId('claude-acp', 'a'.repeat(33))).toBeNull()
  expect(buildAgentProfileId('a#b', 'c')).toBeNull()
})

/**
 * The name equals the value; `more` adds the flags that a case needs.
 */
const select = (value: string, more: Partial<AgentSelectOption> = {}) => ({ value, name: value, ...more })
const configOptions: AgentConfigOption[] = [
  {
    id: 'model',
    name: 'Model',
    currentValue: 'small',
    category: 'model',
    selectOptions: {
      type: 'grouped',
      groups: [
        { name: 'Small', options: [select('small')] },
        {
          name: 'Large',
          options: [
            select('large', { supportsExtendedContext: true }),
            select('own', { maxContextTokens: 4e5 }),
          ],
        },
      ],
    },
  },
  {
    id: 'mode',
    name: 'Mode',
    currentValue: 'agent',
    category: 'mode',
    selectOptions: {
      type: 'ungrouped',
      options: [select('plan'), select('agent', { hiddenPermissionMode: false }), select('fullAccess')],
    },
  },
]

// The default model can't be looked up and counts as extended. "small" lacks the flag and stays at
// 200,000. "own" declares its size, which wins whether or not extended context is on.
test.each([
  [null, true, 1_000_000],
  [null, false, 200_000],
  ['small', true, 200_000],
  ['large', true, 1_000_000],
  ['own', true, 400_000],
  ['own', false, 400_000],
])('the model %s with extended context %s holds %i tokens', (model, extended, tokens) => {
  expect(contextWindowTokens(model, extended, configOptions)).toBe(tokens)
})

test('offers permission levels without the agent modes beside them, and drops a saved one that is not offered', () => {
  // "agent" is hidden by its value in general, but its explicit `hiddenPermissionMode: false`
  // wins. "plan" has no such flag and is left out.
  expect(permissionModeOptions(configOptions).map(({ value }) => value)).toEqual(['agent', 'fullAccess'])
  // The profile has no saved mode of its own and takes that of "claude-acp".
  expect(permissionModeFor({ 'claude-acp': 'fullAccess' }, 'claude-acp#work', configOptions)).toBe(
    'fullAccess',
  )
  expect(permissionModeFor({ 'claude-acp': 'plan' }, 'claude-acp', configOptions)).toBeNull()
  // Without options there is nothing to check against, so the saved mode is kept, unlike in the
  // line above.
  expect(permissionModeFor({ 'claude-acp': 'plan' }, 'claude-acp', null)).toBe('plan')
  expect(isAutoAcceptPermissionMode({ value: 'fullAccess' })).toBe(true)
  // An explicit flag wins over what the value suggests.
  expect(isAutoAcceptPermissionMode({ value: 'fullAccess', autoAcceptPermissionMode: false })).toBe(false)
})

test('nextPermissionMode leaves full access again', () => {
  // Full access is listed first and twice. The cycle must still be default, "ask",
  // "bypassPermissions": asking modes go first and just one mode with full access is kept.
  const options = ['bypassPermissions', 'fullAccess', 'ask'].map(value => select(value))
  // Spreading the second shared option keeps its category "mode", by which the options are found.
  const level = { ...configOptions[1]!, selectOptions: { type: 'ungrouped' as const, options } }
  const next = (current: string | null) => nextPermissionMode([level], current)
  // "fullAccess" isn't part of the cycle, so from there the next mode is the default, null.
  expect([null, 'ask', 'bypassPermissions', 'fullAccess'].map(next)).toEqual([
    'ask',
    'bypassPermissions',
    null,
    null,
  ])
})

test('labels show the names of the agent and its model', () => {
  const agents = [{ id: 'a', name: 'Agent A' }]
  // `toBe` checks for the same object: a profile id leads to the entry of its base agent.
  expect(findAgent('a#work', [], agents)).toBe(agents[0])
  // This agent isn't in the list, yet it has a name.
  expect(findAgent('omp', [], agents)?.name).toBe('Oh My Pi')
  expect(formatAgentModelLabel({ provider: 'a', model: 'm1', modelName: 'M One' }, agents)).toBe(
    'Agent A / M One',
  )
  expect(formatAgentModelLabel({ model: 'm1' }, agents)).toBe('m1')
  expect(formatAgentModelDetail({ provider: 'a', model: 'm1', modelName: 'M One' }, agents)).toBe(
    'Agent A (a) / M One (m1)',
  )
  expect(formatAgentModelDetail({}, agents)).toBe('Provider unresolved / Model unresolved')
})

test("the mode that asks first is shown with the agent's own name for it", () => {
  const modes = [
    { value: 'read-only', name: 'Read-only', asksFirst: true as const },
    { value: 'agent', name: 'Auto review' },
  ]
  // The value itself isn't listed; the mode is found by its `asksFirst` flag. Without that mode,
  // the general name is used.
  expect(permissionModeName(ASKS_FIRST, modes)).toBe('Read-only')
  expect(permissionModeName(ASKS_FIRST, modes.slice(1))).toBe('Asks first')
})

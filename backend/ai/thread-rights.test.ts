import { ASKS_FIRST } from '@shared/ai-modes.ts'
import { expect, test } from 'vitest'
import type { ThreadRecord } from './thread-record.ts'
import { toConfigOptions } from '../agents/config-options.ts'
import { LEAST_RIGHTS, mayDoMore, modeForOther, type Rights } from './thread-rights.ts'

const plain = LEAST_RIGHTS
const free = { ...plain, permissionMode: 'fullAccess' } as const
const edits = { ...plain, permissionMode: 'acceptEdits' } as const
const assistant = { ...plain, purpose: 'orvo' } as const
/** Works in the usual mode of an agent that the person has set to ask for nothing. */
const lax = { ...plain, configOptions: withModes('fullAccess', 'ask', 'fullAccess') }
const own = { ...plain, agent: { id: 'a', name: 'A', handle: 'a', avatar: { icon: '', color: '' } } } as const

function withModes(current: string, ...ids: string[]): Rights['configOptions'] {
  const availableModes = ids.map(id => ({ id, name: id }))
  return toConfigOptions(null, { currentModeId: current, availableModes })
}

test.each<[string, Rights, string, Rights, boolean]>([
  ['a usual mode that asks for nothing', lax, 'that asks', plain, true],
  ['a usual mode that asks for nothing', lax, 'with the same', lax, false],
  ['full access', free, 'that asks', plain, true],
  ['full access', free, 'with full access', free, false],
  ['full access', free, 'with full access that only plans', { ...free, mode: 'plan' } as const, true],
  ['leave to edit', edits, 'that asks', plain, true],
  ['leave to edit', edits, 'with the same leave', edits, false],
  ['rules of its own', own, 'that asks', plain, true],
  ['rules of its own', own, 'with the same rules', own, false],
  ['no leave', plain, 'with rules of its own', own, false],
  ["the assistant's tools", assistant, 'that asks', plain, true],
  ["the assistant's tools", { ...assistant, purpose: 'orvoCompanion' } as const, 'that edits', edits, true],
  ["the assistant's tools", assistant, 'with the same tools', assistant, false],
  ["the assistant's tools", assistant, 'with full access', free, false],
])('a thread with %s may do more than one %s: %s', (_, thread, __, caller, expected) => {
  expect(mayDoMore({ view: thread, details: {} } as ThreadRecord, caller)).toBe(expected)
})

const modes = withModes('fullAccess', 'ask', 'edits', 'fullAccess')
test.each<[string, Partial<Rights>, boolean, string | null]>([
  ['has the mode of the agent that starts it', { permissionMode: 'edits' }, false, 'edits'],
  ['asks elsewhere', { permissionMode: 'edits' }, true, ASKS_FIRST],
  ['asks for an agent that plans', { permissionMode: 'edits', mode: 'plan' }, false, ASKS_FIRST],
  ['asks for one with full access', { permissionMode: 'fullAccess' }, false, ASKS_FIRST],
  ['asks for one that usually has full access', {}, false, ASKS_FIRST],
])('an agent that another one starts %s', (_, rights, isElsewhere, expected) => {
  expect(modeForOther({ ...plain, configOptions: modes, ...rights }, isElsewhere)).toBe(expected)
})

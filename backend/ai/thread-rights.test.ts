import { expect, test } from 'vitest'
import type { ThreadRecord } from './thread-record.ts'
import { mayDoMore } from './thread-rights.ts'

const plain = { agent: null, mode: 'agent', permissionMode: null, purpose: 'default' } as const
const free = { ...plain, permissionMode: 'fullAccess' } as const
const edits = { ...plain, permissionMode: 'acceptEdits' } as const
const assistant = { ...plain, purpose: 'orvo' } as const
const own = { ...plain, agent: { id: 'a', name: 'A', handle: 'a', avatar: { icon: '', color: '' } } } as const

test.each([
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

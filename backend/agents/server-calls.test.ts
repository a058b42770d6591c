import { expect, test } from 'vitest'
import { ServerCalls } from './server-calls.ts'

const written = (path: string, more = {}) => ({ path, content: '{}', ...more })

test.each([
  [{ server: 'shelf', tool: 'find_book' }, 'mcp__shelf__find_book'],
  [written('xd://mcp__shelf_find_book'), 'mcp__shelf__find_book'],
  [written('xd://mcp__my_shelf_2_find_book'), 'mcp__My shelf.2__find_book'],
  [written('xd://mcp__other_find_book'), undefined],
  [written('xd://mcp__shelf_find_book', { command: 'rm -r src' }), undefined],
  [written('xd://bash'), undefined],
  [{ command: 'mcp__shelf__find_book' }, undefined],
])('a call with %j is recognised as %s', (rawInput, title) => {
  const calls = new ServerCalls(['shelf', 'My shelf.2'])
  const call = { toolCallId: '1', title: 'Look', kind: 'execute' as const, rawInput }
  expect(calls.name(call)).toMatchObject(
    title ? { title, kind: 'other' } : { title: 'Look', kind: 'execute' },
  )
})

test('a permission request gets the name of the tool from its call', () => {
  const calls = new ServerCalls(['shelf', 'shelf-old'])
  const title = 'mcp__shelf-old__find_book'
  const told = { toolCallId: '1', title: 'shelf-old-find_book', kind: 'read' as const, rawInput: {} }
  expect(calls.name(told)).toMatchObject({ title, kind: 'read' })
  const request = { toolCallId: '1', title: 'find_book', kind: 'other' as const }
  expect(calls.describe(request)).toMatchObject({ title, kind: 'other' })
  const asked = { toolCallId: '3', title: 'shelf: find_book', kind: 'other' as const }
  expect(calls.describe(asked)).toMatchObject({ title: 'mcp__shelf__find_book' })
  const command = { toolCallId: '2', title: 'shelf-find_book', kind: 'execute' as const }
  expect(calls.name(command)).toEqual(command)
})

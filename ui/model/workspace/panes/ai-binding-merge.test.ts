/*
 * Checks when the binding of an open AI pane updates the saved one, and with which fields. In each
 * row an empty expected object stands for a null result, meaning that there is nothing to update.
 */
import { expect, test } from 'vitest'
import { createAiBinding } from '@shared/workspace/pane-binding-factories.ts'
import { mergeAiBindings } from './ai-binding-merge.ts'

const stored = createAiBinding('a', '/p', 'Fix', 't1', { model: 'small' })
test.each([
  ['the same', { ...stored }, {}],
  ['another agent elsewhere', createAiBinding('b', '/w', '', 't9'), {}],
  [
    'its thread with another model at another speed and a second one',
    createAiBinding('b', '/w', 'New', 't1', { model: 'large', speed: 'fast', threadTabs: ['t1', 't2'] }),
    { ...stored, provider: 'b', cwd: '/w', model: 'large', speed: 'fast', threadTabs: ['t1', 't2'] },
  ],
  [
    'another thread at the same place',
    createAiBinding('a', '/p', '', 't2'),
    { threadId: 't2', label: 'Fix' },
  ],
])('a saved AI pane is updated when the open one has %s', (_, live, expected) => {
  const isMerged = Object.keys(expected).length > 0
  expect(mergeAiBindings(stored, live) ?? {}).toMatchObject(expected)
  // An empty expected object matches any object, so whether the result is null needs a check of
  // its own.
  expect(mergeAiBindings(stored, live) !== null).toBe(isMerged)
})

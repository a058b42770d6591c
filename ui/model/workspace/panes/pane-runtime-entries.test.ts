/*
 * Checks which AI thread keys are released when panes close or change. Each case maps the panes
 * before and after, lets getChangedBindings find what went, and filters that by what is still
 * shown.
 */
import { expect, test } from 'vitest'
import { createBoundLeaf } from '@shared/workspace/layout-tree.ts'
import { createAiBinding } from '@shared/workspace/pane-binding-factories.ts'
import { getPaneBindingMap, getChangedBindings, listUnseenAiKeys } from './pane-runtime-entries.ts'

/**
 * The id is set last, so that it wins over one in the created leaf. Expected keys such as `ai:1`
 * are built from it.
 */
const pane = (id: string, threadId: string | null, ...threadTabs: string[]) => ({
  ...createBoundLeaf(createAiBinding('a', '/p', '', threadId, threadTabs.length ? { threadTabs } : {})),
  id,
})
const runtimes = (...panes: ReturnType<typeof pane>[]) => getPaneBindingMap(panes)

test.each([
  ['the last pane of a thread goes', [pane('1', 'a')], [], ['ai:a', 'ai:1']],
  [
    'another pane shows the thread',
    [pane('1', 'a'), pane('2', 'b', 'a', 'b')],
    [pane('2', 'b', 'a', 'b')],
    ['ai:1'],
  ],
  ['a pane turns to another of its threads', [pane('1', 'a', 'a', 'b')], [pane('1', 'b', 'a', 'b')], []],
  ['a pane with several threads goes', [pane('1', 'a', 'a', 'b')], [pane('2', 'b')], ['ai:a', 'ai:1']],
])('when %s, only threads without a pane are released', (_, before, after, released) => {
  // In the second case, pane 1 leaves `ai:a` and `ai:1`, but pane 2 still has a tab for thread
  // `a`, so only `ai:1` remains.
  const gone = getChangedBindings(runtimes(...before), runtimes(...after))
  expect(listUnseenAiKeys(gone, runtimes(...after))).toEqual(released)
})

/*
 * Checks through the real slice and its watchers which file edits mark a step and queue a hint.
 */
import { expect, test } from 'vitest'
import { nextTick } from 'vue'
import { createAppState } from '../app/state.ts'
import { createOnboardingChecklistSlice } from './checklist-slice.ts'

test('a new edit counts even if a queued prompt follows it at once, but not one that is loaded later', async () => {
  const state = createAppState()
  createOnboardingChecklistSlice(state)
  const show = (turns: object[]) => {
    state.aiSessions = { ...state.aiSessions, 'ai:one': { revision: 1, turns } as never }
    return nextTick()
  }
  const edit = (id: string) => ({ id, fileChanges: { filesChanged: 1 } })
  state.ready = true
  await nextTick()
  // The thread is new to the watcher, so this edit only becomes the value to compare with.
  await show([edit('old')])
  expect(state.onboardingHintQueue).toEqual([])
  // The last turn has no edit, so the search goes back to `new`, which differs from `old`.
  await show([edit('old'), edit('new'), { id: 'next' }])
  expect(state.onboarding.checklistDone).toContain('askAgent')
  expect(state.onboardingHintQueue).toEqual([
    { id: 'firstAgentEdit', target: { sessionKey: 'ai:one', turnId: 'new' } },
  ])
})

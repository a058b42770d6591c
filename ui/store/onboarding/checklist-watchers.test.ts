import { expect, test } from 'vitest'
import { nextTick } from 'vue'
import { createAppState } from '../app/state.ts'
import { createOnboardingChecklistSlice } from './checklist-slice.ts'

test('an edit counts even if a queued prompt begins the next turn before the summary reports it', async () => {
  const state = createAppState()
  createOnboardingChecklistSlice(state)
  const summary = { threadId: 'one', lastTurnId: 'edit', fileChanges: null, pending: [] }
  state.aiThreadSummaries = { one: summary as never }
  state.ready = true
  await nextTick()
  const turns = [{ id: 'edit', fileChanges: { filesChanged: 1 } }, { id: 'next' }]
  state.aiSessions = { 'ai:one': { turns } as never }
  state.aiThreadSummaries = { one: { ...summary, lastTurnId: 'next' } as never }
  await nextTick()
  expect(state.onboarding.checklistDone).toContain('askAgent')
  expect(state.onboardingHintQueue).toEqual([
    { id: 'firstAgentEdit', target: { sessionKey: 'ai:one', turnId: 'edit' } },
  ])
})

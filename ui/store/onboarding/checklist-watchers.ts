import { watch, type WatchSource } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { isAiSessionView } from '@/model/ai/page-session.ts'
import { isAgentAvailable } from '@/model/agents/agents.ts'
import { type ChecklistStepId, isChecklistComplete } from '@/model/onboarding/checklist.ts'
import { ONBOARDING_HINT_IDS, type OnboardingHint } from '@/model/onboarding/hints.ts'

/** Conditions under which a step of the checklist is done. */
const DONE_WHEN: Partial<Record<ChecklistStepId, (state: AppState) => boolean>> = {
  addProject: ({ data }) => data.projects.length > 0,
  connectAgent: ({ availableAgents }) => availableAgents.some(isAgentAvailable),
  splitPane: ({ tabs }) => tabs.some(({ root }) => root?.kind === 'split'),
}

/** Returns, for each thread, the last turn that edited files, and whether the thread waits for the person. */
function describeThreads({ aiThreadSummaries }: AppState) {
  return new Map(
    Object.values(aiThreadSummaries).map(({ fileChanges, lastTurnId, pending, threadId }) => [
      aiThreadSessionKey(threadId),
      {
        editedIn: fileChanges?.filesChanged ? lastTurnId : null,
        needsYou: pending.some(({ kind }) => kind === 'permission' || kind === 'question'),
      },
    ]),
  )
}
/**
 * The last turn of each loaded thread that edited files. The summaries can miss it: they describe the latest turn, which a queued
 * prompt begins right after the edit.
 */
const findEdits = ({ aiSessions }: AppState) =>
  new Map(
    Object.entries(aiSessions)
      .filter(([, session]) => isAiSessionView(session))
      .map(([key, { turns }]) => [
        key,
        turns.findLast(({ fileChanges }) => fileChanges?.filesChanged)?.id ?? null,
      ]),
  )
function describeScripts({ paneStatuses }: AppState): Map<string, string> {
  const scripts = Object.values(paneStatuses).filter(
    ({ key, source }) => key.startsWith('script:') && source === 'terminal',
  )
  return new Map(scripts.map(({ displayStatus, key }) => [key, displayStatus]))
}

/**
 * Marks a step of the checklist as done when the person does it. If something happens for the first time, such as a failed
 * script, a hint is shown. Stops once all steps are done and all hints were shown.
 */
export function installChecklistWatchers(state: AppState, mark: (step: ChecklistStepId) => void): void {
  const isLive = () =>
    state.ready &&
    !(
      isChecklistComplete(state.onboarding) &&
      ONBOARDING_HINT_IDS.every(id => state.onboarding.hintsSeen.includes(id))
    )
  function queue(hint: OnboardingHint): void {
    const isKnown =
      state.onboarding.hintsSeen.includes(hint.id) ||
      state.onboardingHintQueue.some(({ id }) => id === hint.id)
    if (!isKnown) state.onboardingHintQueue.push(hint)
  }
  /**
   * Calls `compare` with each value's previous and current state. New keys are skipped, so that data loaded at startup triggers
   * no hints.
   */
  function follow<T>(describe: (state: AppState) => Map<string, T>, compare: Compare<T>): void {
    const source: WatchSource<Map<string, T> | null> = () => (isLive() ? describe(state) : null)
    watch(source, (now, before) => {
      for (const [key, next] of now ?? []) {
        const last = before?.get(key)
        if (last !== undefined) compare(key, next, last)
      }
    })
  }

  for (const [step, isDone] of Object.entries(DONE_WHEN))
    watch(
      () => isLive() && !state.onboarding.checklistDone.includes(step) && isDone(state),
      done => done && mark(step as ChecklistStepId),
    )
  watch(
    () => isLive() && [...describeScripts(state).values()].includes('running'),
    running => running && mark('runScript'),
  )
  follow(describeScripts, (paneKey, status, last) => {
    if (status === 'failed' && last !== 'failed') queue({ id: 'firstScriptFailure', target: { paneKey } })
  })
  function noteEdit(sessionKey: string, turnId: string | null, last: string | null): void {
    if (!turnId || turnId === last) return
    mark('askAgent')
    queue({ id: 'firstAgentEdit', target: { sessionKey, turnId } })
  }
  follow(findEdits, noteEdit)
  follow(describeThreads, (sessionKey, thread, last) => {
    noteEdit(sessionKey, thread.editedIn, last.editedIn)
    if (thread.needsYou && !last.needsYou) queue({ id: 'firstAgentNeedsYou', target: { sessionKey } })
  })
}
type Compare<T> = (key: string, now: T, before: T) => void

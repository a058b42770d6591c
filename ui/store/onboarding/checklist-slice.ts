import { watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import {
  type ChecklistStepId,
  isChecklistComplete,
  type OnboardingHintId,
} from '@/model/onboarding/checklist.ts'

export interface ChecklistSlice {
  markChecklistStep: (step: ChecklistStepId) => void
  hideChecklist: () => void
  showChecklist: () => void
  resetChecklist: () => void
  markHintSeen: (hint: OnboardingHintId) => void
  hasSeenHint: (hint: OnboardingHintId) => boolean
  resetHints: () => void
  /** The first-run setup is over and never starts by itself again. */
  completeSetup: () => void
}

/** Steps that are done as soon as the state shows it; a feature adds its line. */
const DONE_WHEN: Partial<Record<ChecklistStepId, (state: AppState) => boolean>> = {
  addProject: ({ data }) => data.projects.length > 0,
  splitPane: ({ tabs }) => tabs.some(({ root }) => root?.kind === 'split'),
}

export function createChecklistSlice(state: AppState): ChecklistSlice {
  function markChecklistStep(step: ChecklistStepId): void {
    const { onboarding } = state
    if (!onboarding.checklistDone.includes(step)) onboarding.checklistDone.push(step)
    if (isChecklistComplete(onboarding)) onboarding.checklistCompletedAtMs ??= Date.now()
  }
  for (const [step, isDone] of Object.entries(DONE_WHEN))
    watch(
      () => state.ready && !state.onboarding.checklistDone.includes(step) && isDone(state),
      done => done && markChecklistStep(step as ChecklistStepId),
    )
  const setHidden = (hidden: boolean) => () => void (state.onboarding.checklistHidden = hidden)

  return {
    markChecklistStep,
    hideChecklist: setHidden(true),
    showChecklist: setHidden(false),
    resetChecklist() {
      Object.assign(state.onboarding, {
        checklistDone: [],
        checklistHidden: false,
        checklistCompletedAtMs: null,
      })
    },
    markHintSeen(hint) {
      if (!state.onboarding.hintsSeen.includes(hint)) state.onboarding.hintsSeen.push(hint)
    },
    hasSeenHint: hint => state.onboarding.hintsSeen.includes(hint),
    resetHints: () => void (state.onboarding.hintsSeen = []),
    completeSetup: () => void (state.settingsDraft.onboardingSetupDone = true),
  }
}

/*
 * Records the person's progress through onboarding in the app state: finished steps, seen hints
 * and whether the checklist is hidden. Creating the slice also installs the watchers, which call
 * the same `markChecklistStep` as the slice's users, so it must tolerate repeated calls.
 */
import type { AppState } from '@/model/app/app-state.ts'
import { type ChecklistStepId, isChecklistComplete } from '@/model/onboarding/checklist.ts'
import type { OnboardingHintId } from '@/model/onboarding/hints.ts'
import { installChecklistWatchers } from './checklist-watchers.ts'

export interface ChecklistSlice {
  markChecklistStep: (step: ChecklistStepId) => void
  hideChecklist: () => void
  showChecklist: () => void
  markHintSeen: (hint: OnboardingHintId) => void
  resetHints: () => void
  /** Marks the first-run setup as done, so that it doesn't open automatically again. */
  completeSetup: () => void
}

export function createOnboardingChecklistSlice(state: AppState): ChecklistSlice {
  function markChecklistStep(step: ChecklistStepId): void {
    const { onboarding } = state
    if (!onboarding.checklistDone.includes(step)) onboarding.checklistDone.push(step)
    // Keeps the time of the first completion, because `??=` only fills in a missing value.
    if (isChecklistComplete(onboarding)) onboarding.checklistCompletedAtMs ??= Date.now()
  }
  installChecklistWatchers(state, markChecklistStep)
  const setHidden = (hidden: boolean) => () => void (state.onboarding.checklistHidden = hidden)

  return {
    markChecklistStep,
    hideChecklist: setHidden(true),
    showChecklist: setHidden(false),
    markHintSeen(hint) {
      if (!state.onboarding.hintsSeen.includes(hint)) state.onboarding.hintsSeen.push(hint)
    },
    resetHints: () => void (state.onboarding.hintsSeen = []),
    // Written to the settings draft, unlike the rest of the progress, which lives in
    // `state.onboarding`.
    completeSetup: () => void (state.settingsDraft.onboardingSetupDone = true),
  }
}

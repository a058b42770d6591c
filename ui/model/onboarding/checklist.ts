import { isPlainRecord } from '@shared/value-coercers.ts'
import { filterKnownIds } from '../app/lists.ts'
import { ONBOARDING_HINT_IDS } from './hints.ts'
import { defaultOnboardingState, type OnboardingState } from './state.ts'

/** The steps of the checklist, in the order in which they are offered. */
export const CHECKLIST_STEP_IDS = [
  'addProject',
  'connectAgent',
  'runScript',
  'splitPane',
  'askAgent',
  'commit',
  'findAnything',
] as const
export type ChecklistStepId = (typeof CHECKLIST_STEP_IDS)[number]

export function normalizeOnboardingState(raw: unknown): OnboardingState {
  if (!isPlainRecord(raw)) return defaultOnboardingState()
  const { checklistDone, checklistHidden, checklistCompletedAtMs: at, hintsSeen } = raw
  const known = (ids: readonly string[]) => (id: string) => ids.includes(id)
  return {
    ...raw,
    checklistDone: filterKnownIds(checklistDone, known(CHECKLIST_STEP_IDS)),
    checklistHidden: checklistHidden === true,
    checklistCompletedAtMs: Number.isSafeInteger(at) && (at as number) >= 0 ? (at as number) : null,
    hintsSeen: filterKnownIds(hintsSeen, known(ONBOARDING_HINT_IDS)),
  }
}
export function isChecklistComplete({ checklistDone }: OnboardingState): boolean {
  return CHECKLIST_STEP_IDS.every(id => checklistDone.includes(id))
}

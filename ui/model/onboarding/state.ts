import type { OnboardingHint } from './hints.ts'

export type AddProjectStep = 'choose' | 'clone' | 'scan'

export interface OnboardingState {
  checklistDone: string[]
  checklistHidden: boolean
  checklistCompletedAtMs: number | null
  hintsSeen: string[]
}

export interface OnboardingAreaState {
  onboarding: OnboardingState
  /** Hints that wait to be shown. The first one is visible. */
  onboardingHintQueue: OnboardingHint[]
  addProject: {
    /** Place where a project is added: the dialog, or the setup after the first start. */
    host: 'dialog' | 'setup'
    open: boolean
    step: AddProjectStep
    folderPicking: boolean
    folderError: string | null
    visit: number
  }
}

export function defaultOnboardingState(): OnboardingState {
  return { checklistDone: [], checklistHidden: false, checklistCompletedAtMs: null, hintsSeen: [] }
}

export function defaultOnboardingAreaState(): OnboardingAreaState {
  return {
    onboarding: defaultOnboardingState(),
    onboardingHintQueue: [],
    addProject: {
      host: 'dialog',
      open: false,
      step: 'choose',
      folderPicking: false,
      folderError: null,
      visit: 0,
    },
  }
}

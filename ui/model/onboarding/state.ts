export interface OnboardingState {
  checklistDone: string[]
  checklistHidden: boolean
  checklistCompletedAtMs: number | null
  hintsSeen: string[]
}
export interface AccountState {
  status: { authenticated: boolean; user: Record<string, unknown> | null; requiresReauthentication: boolean }
  loading: boolean
  deviceFlow: Record<string, unknown> | null
  error: string | null
}

/** First steps, adding projects, and the application's own account. */
export interface OnboardingAreaState {
  onboarding: OnboardingState
  onboardingHintQueue: string[]
  addProject: {
    /** Which of the two add-project surfaces is in use. */
    host: 'dialog' | 'setup'
    open: boolean
    step: string
    folderPicking: boolean
    folderError: string | null
    visit: number
  }
  account: AccountState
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
    account: {
      status: { authenticated: false, user: null, requiresReauthentication: false },
      loading: false,
      deviceFlow: null,
      error: null,
    },
  }
}

/** Each hint is shown only once. */
export const ONBOARDING_HINT_IDS = ['firstAgentEdit', 'firstScriptFailure', 'firstAgentNeedsYou'] as const
export type OnboardingHintId = (typeof ONBOARDING_HINT_IDS)[number]

/** The target is the place on screen that the hint points at. */
export type OnboardingHint =
  | { id: 'firstScriptFailure'; target: { paneKey: string } }
  | { id: 'firstAgentEdit'; target: { sessionKey: string; turnId: string } }
  | { id: 'firstAgentNeedsYou'; target: { sessionKey: string } }

interface HintCopy {
  title: string
  body: string
  side: 'top' | 'bottom'
}
export const ONBOARDING_HINT_COPY: Record<OnboardingHintId, HintCopy> = {
  firstAgentEdit: {
    title: 'Your first agent edit',
    body: 'The files that changed meanwhile are listed below. Undo puts them back, and asks where you may have written, too. Review hunks and commit from the commit pane.',
    side: 'top',
  },
  firstScriptFailure: {
    title: 'Something failed',
    body: 'The face turns x_x and the tab stays marked until you look. An agent can take it from here: it gets this output as context.',
    side: 'bottom',
  },
  firstAgentNeedsYou: {
    title: 'Agents ask before they act',
    body: 'When one needs you, its face goes •_• and the thread lands in your Inbox, wherever you are in Orvo.',
    side: 'top',
  },
}

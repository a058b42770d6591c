/** Hints that are shown once, when their moment comes. */
export const ONBOARDING_HINT_IDS = ['firstAgentEdit', 'firstScriptFailure', 'firstAgentNeedsYou'] as const
export type OnboardingHintId = (typeof ONBOARDING_HINT_IDS)[number]

/** Something that happened for the first time, with the place on screen that shows it. */
export type OnboardingHint =
  | { id: 'firstScriptFailure'; target: { paneKey: string } }
  | { id: 'firstAgentEdit'; target: { sessionKey: string; turnId: string } }
  | { id: 'firstAgentNeedsYou'; target: { sessionKey: string } }

interface HintCopy {
  title: string
  body: string
  /** Of the place that it points at. */
  side: 'top' | 'bottom'
}
export const ONBOARDING_HINT_COPY: Record<OnboardingHintId, HintCopy> = {
  firstAgentEdit: {
    title: 'Your first agent edit',
    body: 'Every file it touched is listed below. Undo puts them all back. Review hunks and commit from the commit pane.',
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

/** Threads that the application runs for itself. */
export const NON_USER_THREAD_PURPOSES: readonly string[] = ['appAiPrompt', 'ephemeral', 'orvoCompanion']

const VIEW_LINKS = [
  'gitCommitSplit',
  'gitCommitSplitChat',
  'pullRequestSemanticGrouping',
  'pullRequestSemanticChat',
  'pullRequestChat',
]

/** A thread of the application's own assistant. */
export function isAssistantThreadPurpose(purpose: string | null | undefined): boolean {
  return purpose === 'orvo' || purpose === 'orvoCompanion'
}
export function isUserThreadPurpose(purpose: string | null | undefined): boolean {
  return !NON_USER_THREAD_PURPOSES.includes(purpose ?? '')
}
/** Threads that serve one git or pull-request view stay out of lists and badges. */
export function isListableThreadLink(link: { kind: string } | null | undefined): boolean {
  return !VIEW_LINKS.includes(link?.kind ?? '')
}

/** Purposes of threads that the application starts itself. */
const NON_USER_THREAD_PURPOSES: readonly string[] = ['appAiPrompt', 'ephemeral', 'orvoCompanion']

const VIEW_LINKS = [
  'gitCommitSplit',
  'gitCommitSplitChat',
  'pullRequestSemanticGrouping',
  'pullRequestSemanticChat',
  'pullRequestChat',
]

export function isAssistantThreadPurpose(purpose: string | null | undefined): boolean {
  return purpose === 'orvo' || purpose === 'orvoCompanion'
}
export function isUserThreadPurpose(purpose: string | null | undefined): boolean {
  return !NON_USER_THREAD_PURPOSES.includes(purpose ?? '')
}
/** Whether lists and badges include a thread. Those that belong to a single git or pull request view are left out. */
export function isListableThreadLink(link: { kind: string } | null | undefined): boolean {
  return !VIEW_LINKS.includes(link?.kind ?? '')
}

import { useLocalShortcuts } from '@/commands/shortcuts/local-shortcuts.ts'

export function useComposerKeys(keys: {
  submit: () => boolean
  /** Whether the field is empty. Escape closes it only then, so that no text is lost. */
  isEmpty?: () => boolean
  close?: () => void
  addSingle?: () => boolean
}): (event: KeyboardEvent) => void {
  const { submit, isEmpty, close, addSingle } = keys
  return useLocalShortcuts('pullRequestComposer', {
    submitPullRequestComment: submit,
    ...(close && {
      cancelPullRequestComposer() {
        if (!isEmpty?.()) return false
        close()
        return true
      },
    }),
    ...(addSingle && { pullRequestReviewAddSingleComment: addSingle }),
  })
}

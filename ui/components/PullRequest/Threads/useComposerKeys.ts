import { computed, type ComputedRef } from 'vue'
import { useLocalShortcuts } from '@/commands/shortcuts/local-shortcuts.ts'
import { formatShortcutLabel, useShortcutBindings } from '@/commands/shortcuts/shortcut-labels.ts'
import { useLayoutMode } from '@/store/app/layout-mode.ts'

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

/** Adds the submit shortcut to a placeholder, such as "Reply (Ctrl+Enter to post)". */
export function useComposerPlaceholder(text: string, purpose: string): ComputedRef<string> {
  const bindings = useShortcutBindings()
  const { hasTouchInput } = useLayoutMode()
  return computed(() => {
    const keys = !hasTouchInput.value && formatShortcutLabel(bindings.value.submitPullRequestComment)
    return keys ? `${text} (${keys} to ${purpose})` : text
  })
}

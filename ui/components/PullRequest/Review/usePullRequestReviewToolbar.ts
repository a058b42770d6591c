import type { DropdownMenuItem } from '@nuxt/ui'
import { computed, type ComputedRef } from 'vue'
import type { PullRequestDiffVerbs } from '@/commands/shortcuts/pull-request-handles.ts'
import type { DiffFile } from '@/model/git/diff-types.ts'
import { shortenPath } from '@/model/pull-requests/formatters.ts'
import type { PullRequestAiReview } from './usePullRequestAiReview.ts'
import { useShortcutKbds } from '@/commands/shortcuts/shortcut-labels.ts'

export function usePullRequestReviewToolbar(source: {
  controller: PullRequestDiffVerbs
  ai: PullRequestAiReview
  activeFile: () => DiffFile | null
  anchorFromSelection: () => void
  refresh: () => unknown
  openOnForge: () => unknown
  forgeName: () => string
  showResolved: () => boolean
  canToggleResolved: () => boolean
  toggleResolved: () => unknown
}): ComputedRef<DropdownMenuItem[]> {
  const { activeFile, ai, controller } = source
  const kbdsOf = useShortcutKbds()
  const item = (label: string, icon: string, command: string, act: () => unknown): DropdownMenuItem => ({
    label,
    icon: `i-lucide-${icon}`,
    kbds: kbdsOf(command),
    onSelect: () => void act(),
  })
  const aiItem = (...parts: Parameters<typeof item>) => ({
    ...item(...parts),
    disabled: !ai.canCapture.value,
  })
  function addFileItem(): DropdownMenuItem {
    const file = activeFile()
    return {
      label: `Add ${file ? shortenPath(file.path) : 'this file'} to AI prompt`,
      icon: 'i-lucide-file-plus',
      disabled: !file || !ai.canCapture.value,
      onSelect: () => void (file && ai.captureFile(file)),
    }
  }
  return computed(() => [
    item('Comment on selection', 'message-square-plus', 'pullRequestComment', source.anchorFromSelection),
    aiItem('Review with AI', 'scan-search', 'pullRequestReviewWithAi', () => ai.reviewWithAi()),
    ...(ai.checkedOut.value
      ? []
      : [aiItem('Review the diff only with AI', 'file-diff', '', () => ai.reviewWithAi({ diffOnly: true }))]),
    {
      ...aiItem(
        'Address review comments',
        'wrench',
        'pullRequestAddressReviewComments',
        ai.addressReviewComments,
      ),
      disabled: !ai.canAddressComments.value,
    },
    aiItem('Add pull request to AI prompt', 'sparkles', 'pullRequestAddToAiPrompt', ai.capturePullRequest),
    addFileItem(),
    item('Jump to file', 'search', 'pullRequestDiffJumpToFile', controller.openFilePicker),
    item('Next file', 'arrow-down', 'pullRequestDiffNextFile', controller.nextFile),
    item('Previous file', 'arrow-up', 'pullRequestDiffPreviousFile', controller.previousFile),
    item('Next hunk', 'chevrons-down', 'pullRequestDiffNextHunk', controller.nextHunk),
    item('Previous hunk', 'chevrons-up', 'pullRequestDiffPreviousHunk', controller.previousHunk),
    item('Next thread', 'message-square', 'pullRequestDiffNextThread', controller.nextThread),
    item('Previous thread', 'message-square', 'pullRequestDiffPreviousThread', controller.previousThread),
    {
      ...item(
        source.showResolved() ? 'Hide resolved threads' : 'Show resolved threads',
        source.showResolved() ? 'eye-closed' : 'eye',
        'pullRequestDiffToggleResolvedThreads',
        source.toggleResolved,
      ),
      disabled: !source.canToggleResolved(),
    },
    item('Refresh', 'refresh-cw', 'pullRequestDiffRefresh', source.refresh),
    item(`Open on ${source.forgeName()}`, 'external-link', 'pullRequestOpenOnGitHub', source.openOnForge),
  ])
}

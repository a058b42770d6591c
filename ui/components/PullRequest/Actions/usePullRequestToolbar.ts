import { boundPullRequestId } from '@/model/pull-requests/references.ts'
import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { DropdownMenuItem } from '@nuxt/ui'
import { forgeDisplayName } from '@shared/forge-refs.ts'
import type { PullRequestDetail } from '@shared/pull-requests/records.ts'
import type { PullRequestBinding, PullRequestDiffBinding } from '@shared/workspace/pane-binding-types.ts'
import { computed, type ComputedRef } from 'vue'
import { useShortcutKbds } from '@/commands/shortcuts/shortcut-labels.ts'
import { requirePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { checkoutPullRequest, checkoutPullRequestEnv } from '@/store/pull-requests/pull-request-envs.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import type { PullRequestReviewState } from '../Changes/usePullRequestReviewState.ts'
import type { PullRequestTabShortcuts } from '../Review/pane-keyboard-actions.ts'
import { usePullRequestAiReview } from '../Review/usePullRequestAiReview.ts'
import { usePullRequestForgeLink } from '../usePullRequestForgeLink.ts'
import type { PullRequestWrite } from './usePullRequestWrite.ts'

export interface PullRequestToolbar {
  toolbarItems: ComputedRef<DropdownMenuItem[]>
  checkedOut: ComputedRef<boolean>
  openOnForge: () => boolean
  /** Checks out the pull request. Returns false if the pane shows none. */
  checkOut: () => boolean
  checkOutEnv: () => boolean
  shortcuts: NonNullable<PullRequestTabShortcuts['conversation']>
}

export function usePullRequestToolbar(source: {
  paneId: () => string
  binding: () => PullRequestBinding | PullRequestDiffBinding | null
  pullRequest: () => PullRequestDetail | null
  write: PullRequestWrite
  session: PullRequestReviewState
  refresh: () => unknown
  focusComposer: () => boolean
}): PullRequestToolbar {
  const { binding, focusComposer, paneId, pullRequest, refresh, session, write } = source
  const store = useVelmora()
  const kbdsOf = useShortcutKbds()
  const { copyLink, openOnForge, origin } = usePullRequestForgeLink(binding, pullRequest)

  const scope = requirePaneScope()
  const { data, files } = session
  const ai = usePullRequestAiReview({
    place() {
      const bound = binding()
      if (!bound) return null
      const { cwd, number, projectId, repoFullName } = bound
      return {
        pullId: boundPullRequestId(store.state, bound),
        cwd,
        number,
        projectId,
        repoFullName,
        tabId: scope.tabId,
        paneId: scope.paneId,
      }
    },
    pullRequest,
    files: () => files.value,
    omittedFileCount: () => data.diff.value?.omittedFileCount ?? 0,
    threads: () => data.reviewThreads.value?.threads ?? [],
    threadsLoaded: () => data.reviewThreads.value !== null,
    loadFileText: file => data.loadFileDiff({ file }),
    ensureData: data.ensureLoaded,
  })
  const { checkedOut } = ai
  const onBinding = (act: (projectId: string, pullId: PullRequestId) => unknown) => () => {
    const bound = binding()
    if (bound) void act(bound.projectId, boundPullRequestId(store.state, bound))
    return bound !== null
  }
  const checkOut = onBinding((projectId, pullId) => checkoutPullRequest(projectId, pullId))
  const checkOutEnv = onBinding((projectId, pullId) => checkoutPullRequestEnv(projectId, pullId))
  const refreshBound = onBinding(refresh)

  const item = (label: string, icon: string, command: string | null, run: () => unknown) => ({
    label,
    icon: `i-lucide-${icon}`,
    kbds: command ? kbdsOf(command) : [],
    onSelect: () => void run(),
  })
  const aiItem = (...parts: Parameters<typeof item>) => ({
    ...item(...parts),
    disabled: !ai.canCapture.value,
  })
  const toolbarItems = computed((): DropdownMenuItem[] => [
    ...write.menuItems.value,
    item('Files changed', 'file-diff', null, () => store.setPullRequestPaneTab(paneId(), 'changes')),
    aiItem('Review with AI', 'scan-search', 'pullRequestReviewWithAi', () => ai.reviewWithAi()),
    ...(checkedOut.value
      ? []
      : [
          aiItem('Review the diff only with AI', 'file-diff', null, () =>
            ai.reviewWithAi({ diffOnly: true }),
          ),
        ]),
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
    ...(checkedOut.value
      ? [item('Switch to environment', 'split', 'pullRequestCheckOutInNewEnvironment', checkOutEnv)]
      : [
          item('Check out', 'git-branch', 'pullRequestCheckOut', checkOut),
          item(
            'Check out in new environment',
            'git-branch-plus',
            'pullRequestCheckOutInNewEnvironment',
            checkOutEnv,
          ),
        ]),
    item('Refresh', 'refresh-cw', 'pullRequestDiffRefresh', refreshBound),
    item(
      `Open on ${forgeDisplayName(origin.value)}`,
      'external-link',
      'pullRequestOpenOnGitHub',
      openOnForge,
    ),
  ])

  return {
    toolbarItems,
    checkedOut,
    openOnForge,
    checkOut,
    checkOutEnv,
    shortcuts: {
      ...ai.shortcuts,
      refresh: refreshBound,
      comment: focusComposer,
      openOnForge,
      copyLink,
      checkOut,
      checkOutInNewEnvironment: checkOutEnv,
      merge: write.openMergeDialog,
      edit: write.openEditDialog,
    },
  }
}

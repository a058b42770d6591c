/*
 * Builds the grouped menu items for one pull request and recomputes them when the target, the
 * permissions or the available actions change. Callers must call `prepare` when the menu opens. It
 * remembers which pull request that was and starts loading its actions, and only then do the items
 * from usePullRequestWrite join the menu. Selecting an item runs a caller's handler, a write
 * action, a copy or the forge page.
 */
import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { DropdownMenuItem } from '@nuxt/ui'
import { forgeDisplayName } from '@shared/forge-refs.ts'
import { computed, type ComputedRef, shallowRef } from 'vue'
import { useShortcutKbds } from '@/commands/shortcuts/shortcut-labels.ts'
import { pullRequestKey } from '@/model/app/keys.ts'
import { shortPullRequestReference } from '@/model/pull-requests/references.ts'
import { copyText } from '@/platform/clipboard.ts'
import { state } from '@/store/app/state.ts'
import { useProjectForgeOrigin } from '@/store/forges/forge-repos.ts'
import { openForgePage } from '@/store/forges/open-forge-page.ts'
import { hasRemoteControlPermission } from '@/store/mobile/remote-permissions.ts'
import { usePullRequestWrite } from '../Actions/usePullRequestWrite.ts'
import { copyLinkToastTexts } from '../usePullRequestForgeLink.ts'

export interface PullRequestMenuTarget {
  projectId: string
  pullId: PullRequestId
  title: string
  /**
   * Null removes "Copy link" and disables the item that opens the forge page.
   */
  htmlUrl: string | null
  checkedOut: boolean
  headRef?: string | null
  unread?: boolean
}
export interface PullRequestMenuHandlers {
  openDiff: () => unknown
  checkout: () => unknown
  checkoutEnv: () => unknown
  markRead: () => unknown
}

export function usePullRequestMenu(
  target: () => PullRequestMenuTarget | null,
  handlers: PullRequestMenuHandlers,
  {
    rowShortcuts = () => false,
    shortcuts = () => false,
  }: {
    /**
     * Both flags are off by default, so the items built here show no keys unless the caller turns
     * one on.
     */
    shortcuts?: () => boolean
    rowShortcuts?: () => boolean
  } = {},
): {
  items: ComputedRef<DropdownMenuItem[][]>
  prepare: () => void
} {
  const kbdsOf = useShortcutKbds()
  const origin = useProjectForgeOrigin(() => target()?.projectId)
  // The ids are passed as getters, so the write actions follow the target when it changes.
  const write = usePullRequestWrite({
    projectId: () => target()?.projectId ?? null,
    pullId: () => target()?.pullId ?? null,
    shortcutChips: shortcuts,
  })
  // The key of the pull request for which `prepare` last ran, or null if it hasn't run for one.
  const opened = shallowRef<string | null>(null)
  const keyOf = (one: PullRequestMenuTarget | null) => one && pullRequestKey(one.projectId, one.pullId)

  // Keys of the pane command come first. Those of the row command are used only if the pane gives
  // none and row shortcuts are on. With both flags on, "Check out" shows the keys of
  // pullRequestCheckOut, or those of checkoutPullRequestRow if the first has none.
  const keysOf = (paneCommand: string | null, rowCommand: string | null): string[] => {
    const ofPane = shortcuts() && paneCommand ? kbdsOf(paneCommand) : []
    return ofPane.length || !rowShortcuts() || !rowCommand ? ofPane : kbdsOf(rowCommand)
  }
  // The label of the thing is lowercased only in the failure text: 'Branch name' gives "Branch
  // name copied" and "Could not copy the branch name".
  function copyItem(label: string, text: string, what: string): DropdownMenuItem {
    const texts = {
      successTitle: `${what} copied`,
      failureTitle: `Could not copy the ${what.toLowerCase()}`,
    }
    return { label, icon: 'i-lucide-copy', onSelect: () => void copyText(text, texts) }
  }
  const items = computed((): DropdownMenuItem[][] => {
    const one = target()
    if (!one) return []
    const { checkedOut, headRef, htmlUrl, pullId, title, unread } = one
    // If the target changes after `prepare`, the keys differ and the write items disappear until
    // it runs again. Without this check, the menu could show actions that were loaded for another
    // pull request.
    const wasOpened = opened.value === keyOf(one)
    const main = wasOpened ? write.primaryAction.value : null
    // Without this permission, both checkout items are left out rather than disabled.
    const mayChange = hasRemoteControlPermission(state.settings, 'allowGitMutations')
    const groups: DropdownMenuItem[][] = [
      [
        {
          label: 'Files changed',
          icon: 'i-lucide-file-diff',
          kbds: keysOf(null, 'openPullRequestChanges'),
          class: 'pane-open-target',
          onSelect: () => void handlers.openDiff(),
        },
        // A branch can be checked out only once, so don't offer it again.
        ...(checkedOut || !mayChange
          ? []
          : [
              {
                label: 'Check out',
                icon: 'i-lucide-git-branch',
                kbds: keysOf('pullRequestCheckOut', 'checkoutPullRequestRow'),
                onSelect: () => void handlers.checkout(),
              },
            ]),
        ...(mayChange
          ? [
              {
                label: checkedOut ? 'Switch to environment' : 'Check out in new environment',
                icon: checkedOut ? 'i-lucide-split' : 'i-lucide-git-branch-plus',
                kbds: keysOf('pullRequestCheckOutInNewEnvironment', 'checkoutPullRequestRowEnv'),
                // The same handler serves both labels, so it has to deal with a pull request that
                // is already checked out as well as one that isn't.
                onSelect: () => void handlers.checkoutEnv(),
              },
            ]
          : []),
      ],
      main
        ? [
            {
              label: main.label,
              icon: main.icon,
              disabled: main.disabled,
              kbds: main.id === 'merge' ? keysOf('pullRequestMerge', null) : [],
              onSelect: () => void main.run(),
            },
          ]
        : [],
      wasOpened ? write.menuItems.value : [],
      unread
        ? [
            {
              label: 'Mark as read',
              icon: 'i-lucide-check',
              kbds: keysOf(null, 'markExplorerRowRead'),
              onSelect: () => void handlers.markRead(),
            },
          ]
        : [],
      [
        ...(htmlUrl
          ? [
              {
                label: 'Copy link',
                icon: 'i-lucide-link',
                kbds: keysOf('pullRequestCopyLink', 'copyExplorerRowReference'),
                onSelect: () => void copyText(htmlUrl, copyLinkToastTexts),
              },
            ]
          : []),
        copyItem('Copy title', `${shortPullRequestReference(pullId)} ${title}`, 'Title'),
        ...(headRef ? [copyItem('Copy branch name', headRef, 'Branch name')] : []),
        {
          label: `Open on ${forgeDisplayName(origin.value)}`,
          icon: 'i-lucide-external-link',
          disabled: !htmlUrl,
          kbds: keysOf('pullRequestOpenOnGitHub', 'openExplorerRowInBrowser'),
          onSelect: () => void openForgePage(htmlUrl),
        },
      ],
    ]
    // Groups without items are dropped, so the menu has no blank sections. A pull request that is
    // read and not yet prepared keeps two of the five groups.
    return groups.filter(group => group.length)
  })
  return {
    items,
    prepare() {
      // Set before the load starts, so the menu picks up the actions as they arrive. The load
      // isn't awaited, and the menu can open at once.
      opened.value = keyOf(target())
      void write.loadActions()
    },
  }
}

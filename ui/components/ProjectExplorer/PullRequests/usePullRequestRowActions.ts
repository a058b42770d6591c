import { computed, shallowRef } from 'vue'
import type { DropdownMenuItem } from '@nuxt/ui'
import type { PullRequestBinding } from '@shared/workspace/pane-binding-types.ts'
import { useShortcutKbds } from '@/commands/shortcuts/shortcut-labels.ts'
import {
  type PullRequestMenuTarget,
  usePullRequestMenu,
} from '@/components/PullRequest/Header/usePullRequestMenu.ts'
import { copyLinkToastTexts } from '@/components/PullRequest/usePullRequestForgeLink.ts'
import { pullRequestKey } from '@/model/app/keys.ts'
import type { PullRequestTreeNode } from '@/model/explorer/pull-request-tree.ts'
import type { ExplorerRowVerbs } from '@/model/explorer/row-verbs.ts'
import { isPullRequestUpdatedSinceViewed } from '@/model/pull-requests/summaries.ts'
import { copyText } from '@/platform/clipboard.ts'
import { state } from '@/store/app/state.ts'
import { openForgePage } from '@/store/forges/open-forge-page.ts'
import { createProjectPullRequestBinding } from '@/store/pull-requests/link-routing.ts'
import {
  checkoutPullRequest,
  checkoutPullRequestEnv,
  findPullRequestEnvId,
} from '@/store/pull-requests/pull-request-envs.ts'
import { usePullRequests } from '@/store/pull-requests/pull-requests-area.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export type PullRequestNode = PullRequestTreeNode & { kind: 'pullRequest' }

export interface PullRequestRowActions {
  open: (node: PullRequestNode) => unknown
  openChanges: (node: PullRequestNode) => unknown
  bindingOf: (node: PullRequestNode) => PullRequestBinding | null
  isCheckedOut: (node: PullRequestNode) => boolean
  /** Switches to the pull request's environment if there is one. Otherwise checks it out in the project's folder. */
  checkout: (node: PullRequestNode) => unknown
  isUnread: (node: PullRequestNode) => boolean
  /** The visible pull requests in a node. */
  rowsOf: (node: PullRequestTreeNode) => PullRequestNode[]
  markRead: (rows: readonly PullRequestNode[]) => void
  verbsOf: (node: PullRequestNode) => ExplorerRowVerbs
  menuOf: (node: PullRequestNode) => DropdownMenuItem[][]
  /** Call before opening a row's menu: only the menu of this row is built. */
  prepareMenu: (node: PullRequestNode) => void
  markAllItem: (node: PullRequestTreeNode) => DropdownMenuItem
}

export function usePullRequestRowActions(): PullRequestRowActions {
  const store = useVelmora()
  const { bringPullRequest, markPullRequestsViewed } = usePullRequests()
  const kbdsOf = useShortcutKbds()

  const bindingOf = ({ projectId, pullRequest }: PullRequestNode) =>
    createProjectPullRequestBinding(projectId, pullRequest.number, pullRequest.repoFullName)
  function open(node: PullRequestNode, tab?: 'changes'): void {
    const binding = bindingOf(node)
    // Load the data now, while the pane is still being rendered.
    bringPullRequest(node.projectId, node.pullId)
    if (binding) void store.openPullRequestPaneInDedicatedTab(binding, tab && { tab })
  }
  const openChanges = (node: PullRequestNode) => open(node, 'changes')
  const isCheckedOut = (node: PullRequestNode) => findPullRequestEnvId(node.projectId, node.pullId) !== null
  const checkoutHere = (node: PullRequestNode) => checkoutPullRequest(node.projectId, node.pullId)
  const checkoutEnv = (node: PullRequestNode) => checkoutPullRequestEnv(node.projectId, node.pullId)
  const isUnread = ({ projectId, pullId, pullRequest }: PullRequestNode) =>
    isPullRequestUpdatedSinceViewed(state, pullRequestKey(projectId, pullId), pullRequest)
  const rowsOf = (node: PullRequestTreeNode): PullRequestNode[] =>
    node.kind === 'pullRequest' ? [node] : (node.children ?? []).flatMap(rowsOf)
  const markRead = (rows: readonly PullRequestNode[]) =>
    markPullRequestsViewed(
      rows.map(({ projectId, pullId, pullRequest: { updatedAt } }) => ({ projectId, pullId, updatedAt })),
    )

  const opened = shallowRef<PullRequestNode | null>(null)
  const target = computed((): PullRequestMenuTarget | null => {
    const node = opened.value
    if (!node) return null
    const { headRef, htmlUrl } = node.pullRequest
    return {
      projectId: node.projectId,
      pullId: node.pullId,
      title: node.label,
      htmlUrl,
      headRef,
      checkedOut: isCheckedOut(node),
      unread: isUnread(node),
    }
  })
  const onOpened = (act: (node: PullRequestNode) => unknown) => () => opened.value && act(opened.value)
  const { items, prepare } = usePullRequestMenu(
    () => target.value,
    {
      openDiff: onOpened(openChanges),
      checkout: onOpened(checkoutHere),
      checkoutEnv: onOpened(checkoutEnv),
      markRead: onOpened(node => markRead([node])),
    },
    { rowShortcuts: () => true },
  )

  return {
    open,
    openChanges,
    bindingOf,
    isCheckedOut,
    checkout: node => (isCheckedOut(node) ? checkoutEnv(node) : checkoutHere(node)),
    isUnread,
    rowsOf,
    markRead,
    prepareMenu(node) {
      opened.value = node
      prepare()
    },
    menuOf: node => (opened.value?.id === node.id ? items.value : []),
    markAllItem(node) {
      const rows = rowsOf(node)
      return {
        label: 'Mark all as read',
        icon: 'i-lucide-check-check',
        kbds: kbdsOf('markExplorerRowRead'),
        disabled: !rows.some(isUnread),
        onSelect: () => markRead(rows),
      }
    },
    verbsOf: node => ({
      openPullRequestChanges: () => openChanges(node),
      // A branch can be checked out only once, so the shortcut does nothing if it is already.
      ...(!isCheckedOut(node) && { checkoutPullRequest: () => checkoutHere(node) }),
      checkoutPullRequestEnv: () => checkoutEnv(node),
      openInBrowser: () => openForgePage(node.pullRequest.htmlUrl),
      copyReference: () => copyText(node.pullRequest.htmlUrl, copyLinkToastTexts),
      ...(isUnread(node) && { markRead: () => markRead([node]) }),
    }),
  }
}

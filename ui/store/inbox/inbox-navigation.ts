/*
 * Moves the user from the inbox to an item's pane in the workspace and back. Opening an item finds
 * a place for its pane and ends in `arrive`, which focuses the pane and remembers the item in
 * `opened`. That record drives the way back and the suggestion of the next item. It is only kept
 * while `spaceBackOrigin` names the inbox and the inbox is closed. Disk items open a view of their
 * own and leave no record.
 */
import { computed, type ComputedRef, shallowRef, watch } from 'vue'
import { findAiPaneForThread } from '@/model/ai/threads/find-thread-pane.ts'
import type { InboxItem } from '@/model/inbox/inbox-item.ts'
import { findReusableAiPane } from '@/model/workspace/panes/ai-panes.ts'
import { projectSpaceKey } from '@/model/workspace/projects/project-spaces.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { recordError } from '../app/app-log.ts'
import { attempt } from '../app/attempt.ts'
import { openExtensionPane } from '../extensions/extension-panes.ts'
import type { Velmora } from '../store-slices.ts'
import { requestPaneReveal, runTarget } from '../workspace/panes/pane-reveal.ts'
import type { InboxDetail, InboxDetailPane } from './detail-pane.ts'
import { inboxItemPaneBinding, pastItemPaneBinding } from './item-binding.ts'
import type { InboxItems } from './inbox-items.ts'
import type { InboxListModel } from './list-model.ts'
import { isInboxItemOnScreen } from './on-screen.ts'

export interface InboxNavigation {
  /** Opens the selected item's pane in the workspace, among the tabs of the item's project. */
  openInboxItem: (options?: { newWorkspace?: boolean }) => void
  /** Returns to the inbox and selects the item that was opened last. */
  returnToInbox: () => void
  /** The item that is suggested once the opened one was handled. */
  inboxNextItem: ComputedRef<InboxItem | null>
  openNextInboxItem: () => void
  dismissInboxNext: () => void
  /** Returns a function that opens what a past item was about. Null if that no longer exists. */
  openerOfPastItem: (key: string, title: string) => (() => void) | null
}

export function createInboxNavigation(
  store: Velmora,
  { inboxItems, inboxVisibleItems, triage }: InboxItems,
  list: InboxListModel,
  { selectedInboxItem, setInboxPaneFocused, settleInboxDetailPane }: InboxDetail,
): InboxNavigation {
  const { state, inboxEnabled, inboxOpen, spaceBackOrigin } = store
  // `index` is the item's position in the visible list when it was opened, and `space` limits the
  // suggestion to the project it was opened in.
  const opened = shallowRef<{ key: string; space: string | null; index: number; dismissed: boolean } | null>(
    null,
  )

  function enterSpace(projectId: string | null): void {
    if (store.activeSpace.value !== projectId) store.enterSpace(projectId)
  }
  /**
   * If the workspace has an AI pane of the same project, the thread opens there. With one pane per thread, there would be no
   * space left.
   */
  function joinThreads({ node }: InboxDetailPane, tabId: string | undefined): PaneAddress | null {
    const { binding } = node
    if (binding?.kind !== 'ai' || !binding.threadId) return null
    const { cwd, label, projectRootPath, provider, threadId } = binding
    // All tabs are searched here, regardless of the reuse setting, so a thread that already has a
    // pane isn't shown twice.
    const behind = findAiPaneForThread(state.tabs, threadId)
    if (behind) {
      store.activateAiThreadTab(behind.tabId, behind.paneId, threadId)
      return behind
    }
    // Only the given tab may lend a pane. Without a `tabId` the list is empty.
    const tabs = state.tabs.filter(({ id }) => id === tabId)
    const project = store.getProjectForBinding(binding)
    if (!project || state.settings.aiReuseProjectPane === 'never') return null
    const place = findReusableAiPane(
      { ...state, tabs },
      shown => store.getProjectForBinding(shown)?.id === project.id,
      shown => shown.cwd === cwd,
    )
    if (place)
      store.reuseAiPaneForThread(place.tabId, place.paneId, provider, cwd, label, {
        threadId,
        projectRootPath,
      })
    return place
  }
  // Moves a pane that so far exists only in `inboxPreview` into the workspace. Returns null if the
  // preview now belongs to another tab or if nothing took the pane.
  function adopt(pane: InboxDetailPane, projectId: string | null, newWorkspace: boolean): PaneAddress | null {
    const preview = state.inboxPreview
    if (preview?.tab.id !== pane.tabId) return null
    const { activeEnvByProject = null } = preview.tab
    // Copied for the rollback in `finally`. `lastTabBySpace` needs its own copy, because a change
    // made in place would otherwise reach the saved value too.
    const spaces = { ...state.projectSpaces, lastTabBySpace: { ...state.projectSpaces.lastTabBySpace } }
    const ids = store.tabsOfSpace(projectId).map(({ id }) => id)
    // The active tab comes first, because `lastTabBySpace` is only updated when the user switches to another project's tabs.
    const last = [state.activeTabId, state.projectSpaces.lastTabBySpace[projectSpaceKey(projectId)]].find(
      id => id && ids.includes(id),
    )
    let address: PaneAddress | null = null
    try {
      enterSpace(projectId)
      state.inboxPreview = null
      // If the project has neither the active tab nor a remembered one, `last` is undefined and
      // the pane gets a new workspace.
      const isAlone = newWorkspace || !last
      const joined = newWorkspace ? null : joinThreads(pane, last)
      // The thread is now shown by another pane, so the detached one is given up instead of
      // adopted.
      if (joined) store.releaseDetachedPane(pane.node)
      address =
        joined ??
        store.adoptDetachedPane(
          pane.node,
          isAlone ? { newWorkspace: { activeEnvByProject } } : { targetTabId: last },
        )
    } finally {
      // No tab could take the pane, so it stays in the inbox.
      if (!address) Object.assign(state, { inboxPreview: preview, projectSpaces: spaces })
    }
    return address
  }
  // Handles a pane that already belongs to a tab. It stays there unless a new workspace is wanted.
  function showOwn(
    { node, tabId }: InboxDetailPane,
    projectId: string | null,
    newWorkspace: boolean,
  ): PaneAddress {
    if (!newWorkspace) return { tabId, paneId: node.id }
    // Read before the move, because the environment is looked up by the old tab.
    const env = store.getPaneEnvLocation(tabId, node.id)
    enterSpace(projectId)
    const made = store.newWorkspace()
    if (env) store.setActiveEnv(made.tabId, env.projectId, env.envId)
    store.movePaneToTab(tabId, node.id, made.tabId)
    return { tabId: made.tabId, paneId: node.id }
  }

  async function openDisk(logEntryId: string | undefined): Promise<void> {
    const { useDiskSpace } = await import('../disk-space/disk-space-area.ts')
    if (logEntryId) useDiskSpace().openDiskSpaceLog(logEntryId)
    else useDiskSpace().openDiskSpace()
  }
  function arrive({ key, source }: InboxItem, { paneId, tabId }: PaneAddress): void {
    // An item that isn't in the visible list gives -1. It is raised to 0, because `slice(-1)`
    // would later start at the last item.
    const index = Math.max(
      0,
      inboxVisibleItems.value.findIndex(item => item.key === key),
    )
    store.activateTab(tabId)
    store.focusPane(tabId, paneId)
    store.requestPaneFocus(paneId)
    // In its new place, the pane of an automation would show the latest run.
    if (source.kind === 'automation') requestPaneReveal(state, paneId, runTarget(source.executionId))
    // The watcher below runs after this function has ended. The inbox must be closed by then, or
    // both values are cleared again.
    spaceBackOrigin.value = { kind: 'inbox' }
    opened.value = { key, space: store.activeSpace.value, index, dismissed: false }
  }
  /** Opens an extension's pane for the item. The settings decide whether an open pane is reused. */
  async function openExtension(item: InboxItem, newWorkspace: boolean): Promise<void> {
    const binding = inboxItemPaneBinding(store, item)
    if (binding?.kind !== 'extension') return
    // The caller drops the promise, so errors are caught here. They would otherwise become
    // unhandled rejections.
    try {
      enterSpace(store.getProjectById(item.projectId)?.id ?? null)
      if (newWorkspace) store.newWorkspace()
      const address = await openExtensionPane(binding, state, store, { reuse: !newWorkspace })
      if (address) arrive(item, address)
    } catch (error) {
      recordError(state, 'inbox', error)
    }
  }
  function openInboxItem({ newWorkspace = false } = {}): void {
    const item = selectedInboxItem.value
    if (inboxOpen.value && item?.source.kind === 'diskSpace') return void openDisk(item.source.logEntryId)
    if (inboxOpen.value && item?.source.kind === 'extension') return void openExtension(item, newWorkspace)
    const pane = inboxOpen.value && item ? settleInboxDetailPane() : null
    if (!item || !pane) return
    setInboxPaneFocused(false)
    const projectId = store.getProjectById(item.projectId)?.id ?? null
    try {
      // A virtual pane has no tab in the workspace yet and must be adopted. If that returns null,
      // nothing is recorded as opened.
      const place = pane.virtual ? adopt : showOwn
      const address = place(pane, projectId, newWorkspace)
      if (address) arrive(item, address)
    } catch (error) {
      recordError(state, 'inbox', error)
    }
  }
  // Callers determine the key before this runs, because clearing `opened` also clears the
  // suggestion.
  function goBackTo(key: string | undefined): void {
    if (!inboxEnabled.value || !key) return
    spaceBackOrigin.value = null
    opened.value = null
    store.setInboxOpen(true)
    list.revealInboxKey(key)
  }

  // If something else has replaced the origin, only `opened` is cleared and the new origin is
  // kept.
  watch([() => spaceBackOrigin.value?.kind, inboxEnabled, inboxOpen], ([origin, isEnabled, isOpen]) => {
    if (origin === 'inbox' && isEnabled && !isOpen) return
    opened.value = null
    if (origin === 'inbox') spaceBackOrigin.value = null
  })
  const next = computed(() => {
    const last = opened.value
    if (!last || last.dismissed || inboxOpen.value || store.activeSpace.value !== last.space) return null
    const items = inboxVisibleItems.value
    // As long as the opened item is still visible, it counts as not handled and nothing is
    // suggested.
    if (items.some(({ key }) => key === last.key)) return null
    // Items that are already visible aren't suggested, nor are updates that were read.
    const isRead = ({ bucket, key, occurrence }: InboxItem) =>
      bucket === 'update' && triage.value.seen[key] === occurrence
    const isOffered = (item: InboxItem) => !isRead(item) && !isInboxItemOnScreen(store, item)
    // With A, B and C visible, opening B stores index 1. Once B is done, the list is A and C, and
    // `slice(1)` starts at C, the item that followed B.
    const following = items.slice(last.index).find(isOffered)
    if (following?.bucket === 'needsYou') return following
    // Requests are suggested before updates.
    const waiting = items.findLast(item => item.bucket === 'needsYou' && isOffered(item))
    // If C is an update and A an unseen request, A is suggested. Without such a request it is C,
    // and if nothing follows, the last item that can be offered.
    return waiting ?? following ?? items.findLast(isOffered) ?? null
  })
  return {
    openInboxItem,
    returnToInbox() {
      const key = opened.value?.key
      // The check uses `inboxItems`, so an item that was done or snoozed is still selected. If the
      // item is gone, the suggestion replaces it. Without a suggestion the old key is passed on,
      // so that the inbox opens anyway.
      goBackTo(key && (inboxItems.value.some(item => item.key === key) ? key : (next.value?.key ?? key)))
    },
    inboxNextItem: next,
    openNextInboxItem: () => goBackTo(next.value?.key),
    // The record is replaced, because a `shallowRef` doesn't notice changes to its fields. It is
    // kept so that returning to the inbox still works.
    dismissInboxNext: () => opened.value && (opened.value = { ...opened.value, dismissed: true }),
    openerOfPastItem(key, title) {
      const binding = pastItemPaneBinding(store, key, title)
      if (!binding) return null
      // An AI binding without a thread gives no id here and is opened by its binding, like the
      // other kinds.
      const threadId = binding.kind === 'ai' && binding.threadId
      return () => {
        store.setInboxOpen(false)
        const placement = { mode: 'dedicated' } as const
        void attempt(state, async () => {
          if (threadId) await store.openRailThreadInPane(threadId)
          else await store.openPane({ binding, placement, reuse: { anyOpenPane: true } })
        })
      }
    },
  }
}

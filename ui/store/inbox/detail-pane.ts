import { findEnv } from '@shared/project-envs.ts'
import { createBoundLeaf, findLeaf, listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { computed, type ComputedRef, onScopeDispose, shallowRef, watch } from 'vue'
import { findAiPaneForThread } from '@/model/ai/threads/find-thread-pane.ts'
import type { InboxItem } from '@/model/inbox/inbox-item.ts'
import { INBOX_KIND_LOOKS } from '@/model/inbox/item-presentation.ts'
import { paneStatusEntry } from '@/model/terminals/script-status.ts'
import { getBindingEnvId } from '@/model/workspace/panes/pane-environments.ts'
import { findPaneShowing, findPullRequestPane } from '@/model/workspace/panes/pane-lookups.ts'
import { allTabs, findTab, inboxTabId } from '@/model/workspace/tabs/tab-lookup.ts'
import { layoutValue } from '@/model/workspace/tabs/tabs.ts'
import { createWorkspaceTab } from '../app/state.ts'
import type { Velmora } from '../store-slices.ts'
import { getPaneRevealRequests, requestPaneReveal, runTarget } from '../workspace/panes/pane-reveal.ts'
import type { InboxItems } from './inbox-items.ts'
import type { InboxListModel } from './list-model.ts'
import { inboxItemPaneBinding } from './item-binding.ts'

/** An item must be selected for this time before its pane is created, in milliseconds. */
const REST_MS = 90

/** The pane beside the list, in which the selected item is handled. */
export interface InboxDetailPane {
  tabId: string
  node: LayoutLeaf
  /** True if the pane was created for the inbox, false if it belongs to the workspace. */
  virtual: boolean
}
export interface InboxDetail {
  /** The selected item, which may be snoozed. Null while the inbox is closed. */
  selectedInboxItem: ComputedRef<InboxItem | null>
  /** Shows the pane of the selected item immediately. Usually there is a short delay. */
  settleInboxDetailPane: () => InboxDetailPane | null
  inboxDetailPane: ComputedRef<InboxDetailPane | null>
  /** Whether the shown pane belongs to the selected item. Until then, nothing in the pane may be answered. */
  isInboxDetailPaneCurrent: ComputedRef<boolean>
  inboxDetailPaneActive: ComputedRef<boolean>
  setInboxPaneFocused: (focused: boolean) => void
}

export function createInboxDetail(
  store: Velmora,
  { inboxItems }: InboxItems,
  { inboxListItems, selectedInboxKey }: InboxListModel,
): InboxDetail {
  const { state, inboxOpen } = store
  const selected = computed<InboxItem | null>(before => {
    const selectedKey = selectedInboxKey.value
    if (!inboxOpen.value) return null
    // If the item has left the list while the user writes in its pane, the previous record is used.
    const isSelected = ({ key }: InboxItem) => key === selectedKey
    const known = before && isSelected(before) ? before : null
    return inboxItems.value.find(isSelected) ?? inboxListItems.value.find(isSelected) ?? known
  })
  const shown = shallowRef<InboxDetailPane | null>(null)
  const shownKey = shallowRef<string | null>(null)
  /** JSON of the source for which the current preview pane was created, to notice when another pane is needed. */
  let previewOf = ''

  function releasePreview(): void {
    const root = state.inboxPreview?.tab.root
    previewOf = ''
    if (!root) return
    state.inboxPreview = null
    store.releaseDetachedPane(root)
  }
  function ownPane({ tabId, paneId }: { tabId: string; paneId: string }): InboxDetailPane | null {
    const node = findLeaf(findTab(state, tabId)?.root ?? null, paneId)
    return node && { tabId, node, virtual: false }
  }
  function preview(item: InboxItem): InboxDetailPane | null {
    const made = JSON.stringify(item.source)
    const held = state.inboxPreview?.tab
    if (made === previewOf && held?.root?.kind === 'terminal')
      return { tabId: held.id, node: held.root, virtual: true }
    const binding = inboxItemPaneBinding(store, item)
    if (!binding) return null
    releasePreview()
    const { pullRequestTab } = INBOX_KIND_LOOKS[item.kind]
    const leaf = { ...createBoundLeaf(binding), ...(pullRequestTab && { pullRequestTab }) }
    const project = store.getProjectForBinding(binding)
    const envs = project ? store.getProjectEnvs(project.id) : []
    const envId = getBindingEnvId(binding, envs)
    const tab = {
      ...createWorkspaceTab(),
      id: inboxTabId(leaf.id),
      root: layoutValue(leaf),
      activeEnvByProject: project && findEnv(envs, envId) ? { [project.id]: envId } : null,
    }
    state.inboxPreview = { tab }
    previewOf = made
    const node = findLeaf(state.inboxPreview.tab.root, leaf.id)!
    return { tabId: tab.id, node, virtual: true }
  }
  /**
   * Returns the pane of the workspace that shows the item. Undefined if there is none. Null if the inbox can't show the item, for
   * example because it is open in a floating window.
   */
  function findOpenPane(item: InboxItem): InboxDetailPane | null | undefined {
    const { source } = item
    if (source.kind === 'ai') {
      const over = [...state.glances, ...state.paneOverlays].map(({ tab }) => tab)
      if (findAiPaneForThread(over, source.threadId)?.isActiveThread) return null
      const found = findAiPaneForThread(state.tabs, source.threadId)
      return found?.isActiveThread ? ownPane(found) : undefined
    }
    const binding = inboxItemPaneBinding(store, item)
    if (binding?.kind === 'pullRequest') {
      const found = findPullRequestPane(state.tabs, state.activeTabId, binding)
      return found ? ownPane(found) : undefined
    }
    if (source.kind === 'automation') {
      const found = findPaneShowing(
        state.tabs,
        shown => shown.kind === 'automation' && shown.automationId === source.automationId,
      )
      return found ? ownPane(found) : undefined
    }
    if (source.kind !== 'script') return undefined
    const key = (binding && getBindingRuntimeKey(binding, '')) || source.leafId
    const found = store.getFirstOpenScriptPane(key)
    if (found) return ownPane(found)
    return binding && paneStatusEntry(state, key) ? undefined : null
  }
  function resolve(item: InboxItem | null): InboxDetailPane | null {
    const open = item && findOpenPane(item)
    const pane = open === undefined && item ? preview(item) : (open ?? null)
    if (!pane?.virtual) releasePreview()
    return pane
  }

  /** When the inbox focuses a pane of the workspace, the pane that had the focus in the same tab before. */
  let usedBefore: { tabId: string; paneId: string; instead: string } | null = null
  /**
   * Returns the focus to the pane that had it before the inbox. Answering in the inbox must not change the focus in the tab
   * behind it.
   */
  function giveBackUse(): void {
    const was = usedBefore
    usedBefore = null
    if (!was || state.focusedPaneByTab[was.tabId] !== was.instead) return
    if (findLeaf(findTab(state, was.tabId)?.root ?? null, was.paneId))
      state.focusedPaneByTab[was.tabId] = was.paneId
  }
  function setFocused(focused: boolean): void {
    const pane = shown.value
    if (!focused || !pane) {
      if (state.focusedTransientTabId === (pane?.tabId ?? state.inboxPreview?.tab.id))
        state.focusedTransientTabId = null
      giveBackUse()
      return
    }
    state.focusedTransientTabId = pane.tabId
    if (!pane.virtual) {
      const paneId = state.focusedPaneByTab[pane.tabId]
      if (paneId && paneId !== pane.node.id) usedBefore = { tabId: pane.tabId, paneId, instead: pane.node.id }
      state.focusedPaneByTab[pane.tabId] = pane.node.id
    }
    const key = getBindingRuntimeKey(pane.node.binding, pane.node.id)
    if (key && pane.node.binding?.kind !== 'ai') store.claimScriptOwner(key, pane.node.id)
  }

  /** By pane, the item to which it has scrolled. Each pane scrolls to an item only once, to keep the user's scroll position. */
  const revealed = new Map<string, string>()
  let asked: string | null = null
  function withdrawReveal(): void {
    if (asked) getPaneRevealRequests(state).delete(asked)
    asked = null
  }
  function reveal(pane: InboxDetailPane | null, item: InboxItem | null): void {
    withdrawReveal()
    const target =
      item?.source.kind === 'automation'
        ? runTarget(item.source.executionId)
        : item && INBOX_KIND_LOOKS[item.kind].reveal
    const identity = item && JSON.stringify([item.key, item.occurrence, item.kind])
    if (!pane || !target || !identity || revealed.get(pane.node.id) === identity) return
    const paneId = (asked = pane.node.id)
    // The focus stays in the list. Otherwise, keys that are meant for the list could answer an item that was only passed.
    requestPaneReveal(state, paneId, target, false, () => revealed.set(paneId, identity))
  }

  /** Changes when panes are opened or closed in the workspace, because one of them may show the item. */
  const places = computed(() =>
    inboxOpen.value
      ? JSON.stringify(
          allTabs(state)
            .filter(({ id }) => id !== state.inboxPreview?.tab.id)
            .map(({ id, root }) => [
              id,
              listLayoutPanes(root).map(pane => [pane.id, getBindingRuntimeKey(pane.binding, pane.id)]),
            ]),
        )
      : '',
  )
  /** Whether the selected script has a status. Without one, there is nothing to show in a pane. */
  const hasRun = computed(() => {
    const item = selected.value
    if (item?.source.kind !== 'script') return false
    const key = getBindingRuntimeKey(inboxItemPaneBinding(store, item), '') || item.source.leafId
    return !!paneStatusEntry(state, key)
  })
  let timer: ReturnType<typeof setTimeout> | undefined
  function settle(): InboxDetailPane | null {
    clearTimeout(timer)
    const item = selected.value
    const before = shown.value
    const next = resolve(item)
    shownKey.value = item?.key ?? null
    const isSame = before?.node.id === next?.node.id && before?.tabId === next?.tabId
    if (!isSame) {
      setFocused(false)
      shown.value = next
      state.inboxPaneId = next && !next.virtual ? next.node.id : null
    }
    reveal(next, item)
    return next
  }
  watch(
    [selected, places, hasRun],
    ([item], [before]) => {
      clearTimeout(timer)
      // A delay, so that moving quickly through the list doesn't create a pane for each item.
      if (item && before && item.key !== before.key) timer = setTimeout(settle, REST_MS)
      else settle()
    },
    { immediate: true },
  )
  onScopeDispose(() => {
    clearTimeout(timer)
    setFocused(false)
    withdrawReveal()
    releasePreview()
  })
  return {
    selectedInboxItem: selected,
    inboxDetailPane: computed(() => {
      const pane = shown.value
      // The pane's node is replaced when something in the pane changes, such as its tab. Returns the current node.
      const node = pane && findLeaf(findTab(state, pane.tabId)?.root ?? null, pane.node.id)
      return node ? { ...pane, node } : pane
    }),
    isInboxDetailPaneCurrent: computed(() => shownKey.value === (selected.value?.key ?? null)),
    inboxDetailPaneActive: computed(() => !!shown.value && state.focusedTransientTabId === shown.value.tabId),
    settleInboxDetailPane: settle,
    setInboxPaneFocused: setFocused,
  }
}

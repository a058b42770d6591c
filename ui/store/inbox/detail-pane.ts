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
import { findPullRequestPane } from '@/model/workspace/panes/pane-lookups.ts'
import { allTabs, findTab, inboxTabId } from '@/model/workspace/tabs/tab-lookup.ts'
import { layoutValue } from '@/model/workspace/tabs/tabs.ts'
import { createWorkspaceTab } from '../app/state.ts'
import type { Velmora } from '../store-slices.ts'
import { getPaneRevealRequests, requestPaneReveal } from '../workspace/panes/pane-reveal.ts'
import type { InboxItems } from './inbox-items.ts'
import type { InboxListModel } from './list-model.ts'
import { inboxItemPaneBinding } from './item-binding.ts'

/** So long somebody looks at an item before its pane is made. */
const REST_MS = 90

/** The pane in which an item is dealt with beside the list. */
export interface InboxDetailPane {
  tabId: string
  node: LayoutLeaf
  /** Made for the inbox; any other is one of the workspace's own. */
  virtual: boolean
}
export interface InboxDetail {
  /** While the inbox is open; it may be a snoozed one. */
  selectedInboxItem: ComputedRef<InboxItem | null>
  /** That for the selected item, which is otherwise there a moment later. */
  settleInboxDetailPane: () => InboxDetailPane | null
  inboxDetailPane: ComputedRef<InboxDetailPane | null>
  /** It is that of the selected item; until then nothing in it may be answered. */
  isInboxDetailPaneCurrent: ComputedRef<boolean>
  /** The person works in it. */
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
    // It may have left the list under the hands of somebody who writes there.
    const isSelected = ({ key }: InboxItem) => key === selectedKey
    const known = before && isSelected(before) ? before : null
    return inboxItems.value.find(isSelected) ?? inboxListItems.value.find(isSelected) ?? known
  })
  const shown = shallowRef<InboxDetailPane | null>(null)
  const shownKey = shallowRef<string | null>(null)
  /** What the pane was made for that belongs to the inbox. */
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
  /** A pane of the workspace that shows it already, or undefined; null when it is shown where the inbox can't have it. */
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

  /** Which pane its tab had in use before that of the inbox. */
  let usedBefore: { tabId: string; paneId: string; instead: string } | null = null
  /** Behind the inbox one goes on where one was, not in what was only answered from here. */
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

  /** Each pane brings each item into view once, and then stays where the person has scrolled. */
  const revealed = new Map<string, string>()
  let asked: string | null = null
  function withdrawReveal(): void {
    if (asked) getPaneRevealRequests(state).delete(asked)
    asked = null
  }
  function reveal(pane: InboxDetailPane | null, item: InboxItem | null): void {
    withdrawReveal()
    const target = item && INBOX_KIND_LOOKS[item.kind].reveal
    const identity = item && JSON.stringify([item.key, item.occurrence, item.kind])
    if (!pane || !target || !identity || revealed.get(pane.node.id) === identity) return
    const paneId = (asked = pane.node.id)
    // The keyboard stays in the list: who goes through it would else answer what they only passed.
    requestPaneReveal(state, paneId, target, false, () => revealed.set(paneId, identity))
  }

  /** What can be shown, and where it is open already. */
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
  /** A script can be shown as soon as it is known to have run. */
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
      // Who goes through the list with a key doesn't wait for panes that they only pass.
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
      // What somebody chooses in a pane, such as a tab, makes a new node of it.
      const node = pane && findLeaf(findTab(state, pane.tabId)?.root ?? null, pane.node.id)
      return node ? { ...pane, node } : pane
    }),
    isInboxDetailPaneCurrent: computed(() => shownKey.value === (selected.value?.key ?? null)),
    inboxDetailPaneActive: computed(() => !!shown.value && state.focusedTransientTabId === shown.value.tabId),
    settleInboxDetailPane: settle,
    setInboxPaneFocused: setFocused,
  }
}

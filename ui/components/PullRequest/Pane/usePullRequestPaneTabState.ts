/*
 * Manages which tab of a pull request pane is shown, which ones were opened and where the focus
 * goes. The active tab is derived from the pane, and setTab only writes to the store, so the pane
 * stays the one source of truth. focusActiveTab serves both a change of tab and the late focus
 * once the content is ready.
 */
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import { useEventListener } from '@vueuse/core'
import { computed, type ComputedRef, nextTick, reactive, watch } from 'vue'
import { useLateFocus } from '@/components/Git/useLateFocus.ts'
import {
  initialPullRequestTab,
  offeredPullRequestTabs,
  type PullRequestPaneTab,
} from '@/model/pull-requests/pane-view-state.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export function usePullRequestPaneTabState(source: {
  pane: () => LayoutLeaf
  rootOf: (tab: PullRequestPaneTab) => HTMLElement | null
  isReady: (tab: PullRequestPaneTab) => boolean
  focusPane: () => boolean
}): {
  activeTab: ComputedRef<PullRequestPaneTab>
  /** Whether each tab was opened already. Its content is then kept. */
  mounted: Readonly<Record<PullRequestPaneTab, boolean>>
  setTab: (tab: PullRequestPaneTab) => void
  focusActiveTab: () => boolean
} {
  const { focusPane, isReady, pane, rootOf } = source
  const store = useVelmora()
  const activeTab = computed(() => {
    const tab = initialPullRequestTab(pane())
    // A tab that isn't offered falls back to the comments.
    return offeredPullRequestTabs.includes(tab) ? tab : 'comments'
  })
  const mounted = reactive({ comments: false, changes: false, semanticChanges: false })
  // Runs immediately to mark the first tab too. No entry goes back to false.
  watch(activeTab, tab => (mounted[tab] = true), { immediate: true })

  const lastFields = new Map<PullRequestPaneTab, HTMLTextAreaElement | null>()
  // Focusing something other than a text area within the tab clears its entry. Focus outside the
  // tab leaves the entry alone, so the field is still known when the person comes back.
  useEventListener(document, 'focusin', ({ target }) => {
    if (rootOf(activeTab.value)?.contains(target as Node))
      lastFields.set(activeTab.value, target instanceof HTMLTextAreaElement ? target : null)
  })
  function focusActiveTab(): boolean {
    const root = rootOf(activeTab.value)
    const lastField = lastFields.get(activeTab.value)
    // If the person was writing a comment, focus its field again.
    if (lastField?.value && root?.contains(lastField)) {
      lastField.focus({ preventScroll: true })
      // A call of focus() can have no effect, for example on a disabled field, so the result is
      // checked before the search ends.
      if (document.activeElement === lastField) return true
    }
    // Two separate queries keep the diff viewer first; one combined selector would return the
    // elements in document order.
    const targets = ['[data-test="diff-continuous-viewer"]', '[data-pane-focus-target]'].flatMap(selector => [
      ...(root?.querySelectorAll<HTMLElement>(selector) ?? []),
    ])
    for (const target of targets) {
      if (target.matches(':disabled, [aria-disabled="true"]')) continue
      target.focus({ preventScroll: true })
      // Also accepts a target that passed the focus on to an element inside it.
      if (target.contains(document.activeElement)) return true
    }
    return focusPane()
  }
  useLateFocus({
    paneId: () => pane().id,
    place: () => (isReady(activeTab.value) && rootOf(activeTab.value) ? activeTab.value : null),
    focus: focusActiveTab,
  })

  return {
    activeTab,
    mounted,
    focusActiveTab,
    setTab(tab) {
      if (!offeredPullRequestTabs.includes(tab)) return
      store.setPullRequestPaneTab(pane().id, tab)
      // The root of the new tab may not exist until Vue has rendered it.
      void nextTick(focusActiveTab)
    },
  }
}

import { watch } from 'vue'
import { sameList } from '@/model/app/lists.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { shownPane } from '@/store/workspace/base/shown-pane.ts'

/** Closes a page that covers the workspace when the person selects a tab or pane, even the current one. */
export function useCloseOnFocusChange(options: {
  state: AppState
  open: () => boolean
  close: () => void
}): void {
  const { close, open, state } = options
  const listPlaces = () => [
    state.activeTabId,
    state.focusedPaneByTab[state.activeTabId] ?? null,
    shownPane.value,
    // Choosing an environment also counts, because it changes what the panes show.
    state.tabs.find(({ id }) => id === state.activeTabId)?.activeEnvByProject,
  ]
  let openedAt: ReturnType<typeof listPlaces> = []
  // Note the current pane at once, because the same click may open the page and select a pane.
  watch(open, isOpen => isOpen && (openedAt = listPlaces()), { immediate: true, flush: 'sync' })
  watch(listPlaces, places => {
    if (open() && !sameList(places, openedAt)) close()
  })
}

import { watch } from 'vue'
import { sameList } from '@/model/app/lists.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { shownPane } from '@/store/workspace/base/shown-pane.ts'

/** Closes a page that lies over the workspace as soon as the person turns to a tab or pane, be it the one they were in. */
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
    // Choosing an environment changes what the panes show.
    state.tabs.find(({ id }) => id === state.activeTabId)?.activeEnvByProject,
  ]
  let openedAt: ReturnType<typeof listPlaces> = []
  // Opening the page may itself follow a change of tab in the same moment.
  watch(open, isOpen => isOpen && (openedAt = listPlaces()), { immediate: true, flush: 'sync' })
  watch(listPlaces, places => {
    if (open() && !sameList(places, openedAt)) close()
  })
}

import { watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'

const focusedPlace = ({ activeTabId, focusedPaneByTab }: AppState) =>
  `${activeTabId}\n${focusedPaneByTab[activeTabId] ?? ''}`

/** Closes a page that lies over the workspace as soon as the person turns to another tab or pane. */
export function useCloseOnFocusChange(options: {
  state: AppState
  open: () => boolean
  close: () => void
}): void {
  const { close, open, state } = options
  let openedAt = ''
  // Opening the page may itself follow a change of tab in the same moment.
  watch(open, isOpen => isOpen && (openedAt = focusedPlace(state)), { immediate: true, flush: 'sync' })
  watch(
    () => focusedPlace(state),
    place => {
      if (open() && place !== openedAt) close()
    },
  )
}

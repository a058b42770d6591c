import { useVelmora } from '@/store/useVelmora.ts'

/**
 * For menus over panes, and dialogs that they open: the keyboard goes back to the pane, not to what opened them, unless
 * something else took it.
 */
export function useFocusAfterMenu(): { onCloseAutoFocus: (event: Event) => void } {
  const { activePaneId, requestPaneFocus } = useVelmora()
  return {
    onCloseAutoFocus(event) {
      event.preventDefault()
      // The menu is still there.
      setTimeout(() => {
        const paneId = activePaneId.value
        if (paneId && document.activeElement === document.body) requestPaneFocus(paneId)
      })
    },
  }
}

import { useVelmora } from '@/store/useVelmora.ts'

/** Gives the keyboard to the active pane when what had it is going away, unless something else takes it. */
export function useReturnToPane(): () => void {
  const { activePaneId, requestPaneFocus } = useVelmora()
  // What is going away is still there.
  return () =>
    void setTimeout(() => {
      const paneId = activePaneId.value
      const holder = document.activeElement
      if (paneId && (holder === document.body || !holder?.checkVisibility())) requestPaneFocus(paneId)
    })
}

/** For menus over panes, and dialogs: the keyboard goes back to the pane, not to what opened them. */
export function useFocusAfterMenu(): { onCloseAutoFocus: (event: Event) => void } {
  const returnToPane = useReturnToPane()
  return {
    onCloseAutoFocus(event) {
      event.preventDefault()
      returnToPane()
    },
  }
}

import { useVelmora } from '@/store/useVelmora.ts'

/** Gives the keyboard to the active pane when what had it is going away, unless something else takes it. */
export function useReturnToPane(): () => void {
  const { activePaneId, requestPaneFocus } = useVelmora()
  // What is going away is still there.
  return () =>
    void setTimeout(() => {
      const paneId = activePaneId.value
      const holder = document.activeElement
      if (holder !== document.body && holder?.checkVisibility()) return
      if (paneId) requestPaneFocus(paneId)
      // A tab without panes has its own place for the keyboard.
      else document.querySelector<HTMLElement>('[data-pane-focus-target]')?.focus({ preventScroll: true })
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

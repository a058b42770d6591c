import { watch } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'
import { useFocusOnPaneFocusRequest } from '@/components/Common/Keyboard/useFocusOnPaneFocusRequest.ts'

/** When a pane gets the focus, moves it to a place inside, also if that place only appears after loading. */
export function useLateFocus<T>(options: {
  paneId: () => string
  place: () => T | null
  focus: (place: T) => unknown
}): void {
  const { paneId, place, focus } = options
  const { activePaneId } = useVelmora()
  let isWanted = false
  useFocusOnPaneFocusRequest({
    paneId,
    focus() {
      const now = place()
      isWanted = now === null
      if (now !== null) focus(now)
    },
  })
  watch(
    place,
    now => {
      // If the place disappears while data is loaded again, the focus may be lost with it. Restore it afterwards.
      if (now === null) isWanted = activePaneId.value === paneId()
      if (now === null || !isWanted) return
      isWanted = false
      // Move the focus only if nothing in the pane has taken it yet.
      if (document.activeElement?.matches(`body, #pane-${CSS.escape(paneId())}, [data-landing]`)) focus(now)
    },
    { flush: 'post' },
  )
}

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
      // While other data loads, the focused element may disappear.
      if (now === null) isWanted = activePaneId.value === paneId()
      if (now === null || !isWanted) return
      isWanted = false
      // Only if the focus is still nowhere or on the pane itself.
      const { activeElement } = document
      if (activeElement === document.body || activeElement?.id === `pane-${paneId()}`) focus(now)
    },
    { flush: 'post' },
  )
}

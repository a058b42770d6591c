import { watch } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'
import { useFocusOnPaneFocusRequest } from '@/components/Common/Keyboard/useFocusOnPaneFocusRequest.ts'

/** Gives the keyboard that a pane gets to a place in it, also when that place is only there once something is read. */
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
      // While something else is read, what had the keyboard may go.
      if (now === null) isWanted = activePaneId.value === paneId()
      if (now === null || !isWanted) return
      isWanted = false
      // The person may have gone elsewhere meanwhile.
      const { activeElement } = document
      if (activeElement === document.body || activeElement?.id === `pane-${paneId()}`) focus(now)
    },
    { flush: 'post' },
  )
}

import { useEventListener } from '@vueuse/core'
import { type Ref, ref } from 'vue'

/** Whether text is being selected: from a press in the element until the mouse button is released anywhere. */
export function usePointerSelecting(
  element: () => HTMLElement | null | undefined,
  onRelease: () => void = () => {},
): Readonly<Ref<boolean>> {
  const isSelecting = ref(false)
  // Only the left button selects text. The others open menus or paste.
  useEventListener(element, 'pointerdown', ({ button }) => (isSelecting.value = button === 0), {
    capture: true,
  })
  useEventListener(
    window,
    ['pointerup', 'pointercancel'],
    () => {
      if (!isSelecting.value) return
      isSelecting.value = false
      onRelease()
    },
    { capture: true },
  )
  return isSelecting
}

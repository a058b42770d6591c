import { useEventListener } from '@vueuse/core'
import { type Ref, ref } from 'vue'

/** True from a press in the element until the pointer is released anywhere. */
export function usePointerSelecting(
  element: () => HTMLElement | null | undefined,
  onRelease: () => void = () => {},
): Readonly<Ref<boolean>> {
  const isSelecting = ref(false)
  // Other buttons open menus or paste.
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

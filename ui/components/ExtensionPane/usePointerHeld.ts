import { createSharedComposable, useEventListener } from '@vueuse/core'
import { readonly, ref } from 'vue'

/** While something is pressed or dragged a frame would swallow the pointer as soon as it comes over it. */
export const usePointerHeld = createSharedComposable(() => {
  const isHeld = ref(false)
  const listen = (events: string[], held: (event: Event) => boolean) =>
    useEventListener(window, events, event => (isHeld.value = held(event)), { capture: true })
  listen(['pointerdown'], event => (event as PointerEvent).button === 0)
  listen(['dragstart'], () => true)
  listen(['pointerup', 'pointercancel', 'blur', 'dragend', 'drop'], () => false)
  return readonly(isHeld)
})

import { createSharedComposable, useEventListener } from '@vueuse/core'
import { readonly, ref } from 'vue'

/** Whether a mouse button is held. Iframes then ignore the pointer, or they would capture its events during a drag. */
export const usePointerHeld = createSharedComposable(() => {
  const isHeld = ref(false)
  const listen = (events: string[], held: (event: Event) => boolean) =>
    useEventListener(window, events, event => (isHeld.value = held(event)), { capture: true })
  listen(['pointerdown'], event => (event as PointerEvent).button === 0)
  listen(['dragstart'], () => true)
  listen(['pointerup', 'pointercancel', 'blur', 'dragend', 'drop'], () => false)
  return readonly(isHeld)
})

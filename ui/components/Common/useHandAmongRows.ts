import { useEventListener } from '@vueuse/core'
import { computed, type Ref, shallowRef } from 'vue'

/** So long after a key or a move a hand may still be on its way to a row that its eyes have found. */
const REST_MS = 1500

/** While the pointer is among the rows, or a hand may be going there, they stay where they are: a click meets the one it is meant for. */
export function useHandAmongRows(): {
  isSteady: Readonly<Ref<boolean>>
  handlers: { pointerenter: () => void; pointerleave: () => void }
} {
  const isPointerThere = shallowRef(false)
  const isHandAtWork = shallowRef(false)
  let usedAt = -Infinity
  function rest(): void {
    const left = usedAt + REST_MS - performance.now()
    if (left > 0) setTimeout(rest, left)
    else isHandAtWork.value = false
  }
  function noteHand(): void {
    usedAt = performance.now()
    if (isHandAtWork.value) return
    isHandAtWork.value = true
    setTimeout(rest, REST_MS)
  }
  useEventListener(['keydown', 'pointermove'], noteHand, { capture: true, passive: true })
  return {
    isSteady: computed(() => isPointerThere.value || isHandAtWork.value),
    handlers: {
      pointerenter: () => (isPointerThere.value = true),
      pointerleave: () => (isPointerThere.value = false),
    },
  }
}

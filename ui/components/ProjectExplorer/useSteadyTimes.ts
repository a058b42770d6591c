import { useEventListener } from '@vueuse/core'
import { computed, type Ref, shallowRef, watch } from 'vue'

/** So long after a key or a move a hand may still be on its way to a row that its eyes have found. */
const REST_MS = 1500

/**
 * What changed last stands first. While the pointer is among the rows, or a hand may be going there, they stay where they are, so
 * that a click meets the one that it is meant for.
 */
export function useSteadyTimes(): {
  isSteady: Readonly<Ref<boolean>>
  /** When it had last changed as the rows came to rest, or as it came itself. */
  timeOf: (id: string, updatedAt: string) => string
  handlers: { pointerenter: () => void; pointerleave: () => void }
} {
  const isPointerThere = shallowRef(false)
  const isHandAtWork = shallowRef(false)
  const isSteady = computed(() => isPointerThere.value || isHandAtWork.value)
  const times = new Map<string, string>()
  watch(isSteady, () => times.clear(), { flush: 'sync' })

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
    isSteady,
    timeOf(id, updatedAt) {
      if (!isSteady.value) return updatedAt
      if (!times.has(id)) times.set(id, updatedAt)
      return times.get(id)!
    },
    handlers: {
      pointerenter: () => (isPointerThere.value = true),
      pointerleave: () => (isPointerThere.value = false),
    },
  }
}

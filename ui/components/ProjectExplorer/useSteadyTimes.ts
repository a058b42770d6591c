import { type Ref, shallowRef } from 'vue'

/**
 * What changed last stands first. While the pointer is among the rows they stay where they are, so that a click meets the
 * one that it is meant for.
 */
export function useSteadyTimes(): {
  isPointerThere: Readonly<Ref<boolean>>
  /** When it had last changed as the pointer came, or as it did itself. */
  timeOf: (id: string, updatedAt: string) => string
  handlers: { pointerenter: () => void; pointerleave: () => void }
} {
  const isPointerThere = shallowRef(false)
  const times = new Map<string, string>()
  return {
    isPointerThere,
    timeOf(id, updatedAt) {
      if (!isPointerThere.value) return updatedAt
      if (!times.has(id)) times.set(id, updatedAt)
      return times.get(id)!
    },
    handlers: {
      pointerenter: () => (isPointerThere.value = true),
      pointerleave() {
        isPointerThere.value = false
        times.clear()
      },
    },
  }
}

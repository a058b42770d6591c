import { type Ref, shallowRef, watch } from 'vue'

export interface StoppingIds {
  stopping: Readonly<Ref<ReadonlySet<string>>>
  /**
   * Calls `stop` unless it was called for this id before. The id stays in `stopping` until the run has ended or the call fails.
   */
  stopOnce: (id: string, stop: () => Promise<unknown>) => Promise<void>
}

/** Ids of runs that were asked to stop but are still running. */
export function useStoppingIds(
  sessionKey: () => string | null | undefined,
  runningIds: () => readonly string[],
): StoppingIds {
  const stopping = shallowRef<ReadonlySet<string>>(new Set())
  const without = (id: string) => new Set([...stopping.value].filter(other => other !== id))
  watch(sessionKey, () => (stopping.value = new Set()), { flush: 'sync' })
  watch(runningIds, ids => {
    const left = [...stopping.value].filter(id => ids.includes(id))
    if (left.length !== stopping.value.size) stopping.value = new Set(left)
  })
  return {
    stopping,
    async stopOnce(id, stop) {
      if (stopping.value.has(id)) return
      stopping.value = new Set([...stopping.value, id])
      try {
        await stop()
      } catch (error) {
        stopping.value = without(id)
        throw error
      }
    },
  }
}

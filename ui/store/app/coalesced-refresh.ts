import { type Ref, ref } from 'vue'
import { onAppStateReset, rerunAfterReset } from './state-reset.ts'
import { state } from './state.ts'

export interface CoalescedRefresh {
  /** Resolves once the list is loaded by a request that began after this call. */
  refresh: () => Promise<void>
  loading: Ref<boolean>
}

/**
 * Loads a list whenever `refresh` is called. Only one request runs at a time. If the state is reset, the result of a running one
 * is dropped.
 */
export function createCoalescedRefresh<T>(options: {
  load: () => Promise<T>
  apply: (result: T) => void
  fail: (error: unknown) => void
  clear: () => void
}): CoalescedRefresh {
  const { apply, clear, fail, load } = options
  const loading = ref(false)
  let generation = 0
  let isDue = false
  let wasAsked = false
  let running: Promise<void> | null = null

  async function loop(own: number): Promise<void> {
    try {
      while (isDue && own === generation) {
        isDue = false
        try {
          const result = await load()
          if (own === generation) apply(result)
        } catch (error) {
          if (own !== generation) return
          fail(error)
          throw error
        }
      }
    } finally {
      if (own === generation) {
        loading.value = false
        running = null
      }
    }
  }
  async function refresh(): Promise<void> {
    isDue = wasAsked = true
    if (!running) {
      loading.value = true
      running = loop(generation)
    }
    await running
  }

  onAppStateReset(
    state,
    () => {
      generation++
      isDue = loading.value = false
      running = null
      clear()
    },
    { detached: true },
  )
  rerunAfterReset(
    state,
    () => wasAsked,
    () => void refresh().catch(() => {}),
  )
  return { refresh, loading }
}

import { type Ref, watch } from 'vue'
import { useHandAmongRows } from '../Common/useHandAmongRows.ts'

/** What changed last stands first, but not from under a hand. */
export function useSteadyTimes(): {
  isSteady: Readonly<Ref<boolean>>
  /** When it had last changed as the rows came to rest, or as it came itself. */
  timeOf: (id: string, updatedAt: string) => string
  handlers: { pointerenter: () => void; pointerleave: () => void }
} {
  const { handlers, isSteady } = useHandAmongRows()
  const times = new Map<string, string>()
  watch(isSteady, () => times.clear(), { flush: 'sync' })
  return {
    isSteady,
    timeOf(id, updatedAt) {
      if (!isSteady.value) return updatedAt
      if (!times.has(id)) times.set(id, updatedAt)
      return times.get(id)!
    },
    handlers,
  }
}

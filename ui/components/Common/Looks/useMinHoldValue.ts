import { onScopeDispose, readonly, type Ref, shallowRef, watch } from 'vue'

/** Follows a changing value, but shows each one for at least `minHoldMs`, so that it can be read. */
export function useMinHoldValue<T>(
  source: () => T,
  options: {
    minHoldMs: number
    /** While false, the value is followed without delay. */
    active?: () => boolean
    swapImmediately?: (shown: T, next: T) => boolean
  },
): Readonly<Ref<T>> {
  const { active = () => true, minHoldMs, swapImmediately } = options
  const shown = shallowRef(source()) as Ref<T>
  let shownAt = performance.now()
  let timer: ReturnType<typeof setTimeout> | undefined
  function show(value: T): void {
    shown.value = value
    shownAt = performance.now()
  }
  watch(
    [source, active],
    ([next, isActive]) => {
      clearTimeout(timer)
      if (next === shown.value) return
      const left = shownAt + minHoldMs - performance.now()
      const isAbsent = next === null || shown.value === null
      if (left <= 0 || !isActive || isAbsent || swapImmediately?.(shown.value, next)) show(next)
      else timer = setTimeout(() => show(next), left)
    },
    { flush: 'sync' },
  )
  onScopeDispose(() => clearTimeout(timer))
  return readonly(shown) as Readonly<Ref<T>>
}

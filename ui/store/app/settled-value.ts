import { effect, onScopeDispose, type ShallowRef, shallowRef } from 'vue'

/**
 * What is worked out of many records that change by themselves, one after another, as right after the start: known at once,
 * then worked out anew once in a while. Whoever reads it follows this one value.
 */
export function useSettledValue<T>(workOut: () => T, betweenMs: number): Readonly<ShallowRef<T>> {
  let last = -Infinity
  let timer: ReturnType<typeof setTimeout> | undefined
  const value = shallowRef() as ShallowRef<T>
  const follow = effect(
    () => {
      value.value = workOut()
      last = performance.now()
    },
    {
      scheduler() {
        timer ??= setTimeout(
          () => {
            timer = undefined
            follow()
          },
          Math.max(0, last + betweenMs - performance.now()),
        )
      },
    },
  )
  onScopeDispose(() => clearTimeout(timer))
  return value
}

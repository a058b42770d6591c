import { effect, onScopeDispose, type ShallowRef, shallowRef } from 'vue'

/**
 * Returns a value that is computed from many records. It is computed immediately, then at most once per interval, because after
 * the start the records change one after another.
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

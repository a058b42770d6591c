import { effect, onScopeDispose, type ShallowRef, shallowRef } from 'vue'

/**
 * A value computed from many records that change one after another, as after the start. Computed immediately, then at most once
 * per interval, so that its readers rarely run.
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

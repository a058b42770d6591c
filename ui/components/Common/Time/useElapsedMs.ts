/*
 * Derives elapsed time from one clock for all callers, which each of them holds only while active.
 */
import { computed, type ComputedRef, onScopeDispose, ref, watch } from 'vue'
import { createSharedClock } from './shared-clock.ts'

const clock = createSharedClock(500)

/** Milliseconds since `active` became true, or since the given start, updated twice a second. 0 while `active` is false. */
export function useElapsedMs(
  active: () => boolean,
  startedAtMs: () => number | null | undefined,
): ComputedRef<number> {
  const start = ref<number | null>(null)
  let release: (() => void) | undefined
  const rest = () => (release?.(), (release = undefined))

  watch(
    [active, startedAtMs],
    ([isActive, told], before) => {
      // On the first, immediate run `before[0]` isn't true, so being active already counts as a
      // start.
      if (!isActive) {
        rest()
        start.value = null
      } else if (before[0] !== true) {
        // Hold first: this refreshes `clock.now`, which may be stale after a pause and serves as
        // the start below.
        release ??= clock.hold()
        start.value = told ?? clock.now.value
      } else if (told) start.value = told
    },
    { immediate: true, flush: 'sync' },
  )
  onScopeDispose(rest)
  // A start later than the last tick gives 0, not a negative time.
  return computed(() => (start.value === null ? 0 : Math.max(0, clock.now.value - start.value)))
}

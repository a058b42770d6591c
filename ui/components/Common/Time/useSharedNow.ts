import { onScopeDispose, type Ref } from 'vue'
import { createSharedClock } from './shared-clock.ts'

const clock = createSharedClock(30_000)

/** The time, for texts such as "5 minutes ago" that need no seconds. */
export function useSharedNow(): Readonly<Ref<number>> {
  onScopeDispose(clock.hold())
  return clock.now
}

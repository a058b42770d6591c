import { onScopeDispose, type Ref } from 'vue'
import { createSharedClock } from './shared-clock.ts'

const clock = createSharedClock(30_000)

/** The current time, updated every 30 seconds. For texts such as "5 minutes ago". */
export function useSharedNow(): Readonly<Ref<number>> {
  onScopeDispose(clock.hold())
  return clock.now
}

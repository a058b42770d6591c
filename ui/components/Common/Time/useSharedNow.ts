/*
 * Holds one 30-second clock for each caller until its scope is disposed.
 */
import { onScopeDispose, type Ref } from 'vue'
import { createSharedClock } from './shared-clock.ts'

const clock = createSharedClock(30_000)

export function useSharedNow(): Readonly<Ref<number>> {
  onScopeDispose(clock.hold())
  return clock.now
}

import { inject, type InjectionKey, provide, shallowReactive } from 'vue'
import { useKeptExpansion } from './useKeptExpansion.ts'

/** What is open in a transcript, by key. It outlives the rows, which come and go as the list grows. */
export type ActivityExpansion = Map<string, boolean>
const KEY: InjectionKey<ActivityExpansion> = Symbol('ai-activity-phase-expansion')

const create = (): ActivityExpansion => shallowReactive(new Map<string, boolean>())

export function provideActivityPhaseExpansion(sessionKey?: string): ActivityExpansion {
  const expansion = useKeptExpansion('open-steps', sessionKey, create)
  provide(KEY, expansion)
  return expansion
}
/** Outside of a transcript, one for the caller alone. */
export function useActivityPhaseExpansion(): ActivityExpansion {
  return inject(KEY, create, true)
}

import { inject, type InjectionKey, provide, shallowReactive } from 'vue'
import { useKeptExpansion } from './useKeptExpansion.ts'

/** The expanded parts of a transcript, by key. Stored here because the rows are unmounted while scrolling. */
export type ActivityExpansion = Map<string, boolean>
const KEY: InjectionKey<ActivityExpansion> = Symbol('ai-activity-phase-expansion')

const create = (): ActivityExpansion => shallowReactive(new Map<string, boolean>())

export function provideActivityPhaseExpansion(sessionKey?: string): ActivityExpansion {
  const expansion = useKeptExpansion('open-steps', sessionKey, create)
  provide(KEY, expansion)
  return expansion
}
/** Outside a transcript, the state belongs to the calling component. */
export function useActivityPhaseExpansion(): ActivityExpansion {
  return inject(KEY, create, true)
}

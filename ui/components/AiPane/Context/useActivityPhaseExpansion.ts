import { inject, type InjectionKey, provide, shallowReactive } from 'vue'
import { useKeptExpansion } from './useKeptExpansion.ts'

/**
 * Whether each part of a transcript is expanded, by the part's key. Stored outside the rows, which are unmounted while they are
 * out of view.
 */
export type ActivityExpansion = Map<string, boolean>
const KEY: InjectionKey<ActivityExpansion> = Symbol('ai-activity-phase-expansion')

const create = (): ActivityExpansion => shallowReactive(new Map<string, boolean>())

export function provideActivityPhaseExpansion(sessionKey?: string): ActivityExpansion {
  const expansion = useKeptExpansion('open-steps', sessionKey, create)
  provide(KEY, expansion)
  return expansion
}
/** Outside a transcript, the calling component gets a map of its own. */
export function useActivityPhaseExpansion(): ActivityExpansion {
  return inject(KEY, create, true)
}

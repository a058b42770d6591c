import type { LayoutLeaf, LayoutStack } from '@shared/workspace/layout-types.ts'
import { inject, type InjectionKey, provide } from 'vue'
import type { PaneHost } from '@/model/workspace/panes/pane-host.ts'

/** The pane that contains a component. The fields are updated when the pane moves to another tab. */
export interface PaneScope {
  readonly tabId: string
  readonly paneId: string
  readonly pane: LayoutLeaf
  readonly stack: LayoutStack | null
  readonly shown: boolean
  /** Whether the pane is the active one, which gets keyboard input. */
  readonly active: boolean
  readonly fullscreen: boolean
  readonly host: PaneHost
}
const KEY: InjectionKey<PaneScope> = Symbol('velmora-pane-scope')

export function providePaneScope(scope: PaneScope): void {
  provide(KEY, scope)
}
export function usePaneScope(): PaneScope | null {
  return inject(KEY, null)
}
export function requirePaneScope(): PaneScope {
  const scope = usePaneScope()
  if (!scope) throw new Error('This belongs into a pane.')
  return scope
}

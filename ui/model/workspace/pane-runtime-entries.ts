import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'

/** A pane and what runs in it. A pane doesn't own its runtime: others may show the same. */
export interface PaneRuntime {
  paneId: string
  key: string
}
export type PaneRuntimes = ReadonlyMap<string, string>

export function getPaneRuntimes(roots: readonly (LayoutNode | null)[]): PaneRuntimes {
  const runtimes = new Map<string, string>()
  for (const root of roots)
    for (const { id, binding } of listLayoutPanes(root)) {
      const key = getBindingRuntimeKey(binding, id)
      if (key) runtimes.set(id, key)
    }
  return runtimes
}
/** What panes showed before and show no longer. */
export function getRemovedRuntimes(before: PaneRuntimes, after: PaneRuntimes): PaneRuntime[] {
  return [...before]
    .filter(([paneId, key]) => after.get(paneId) !== key)
    .map(([paneId, key]) => ({ paneId, key }))
}

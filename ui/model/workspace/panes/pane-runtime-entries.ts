import { paneThreadTabs } from '@shared/ai/thread-tabs.ts'
import { listLayoutPanes, listLeafBindings } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf, LayoutNode } from '@shared/workspace/layout-types.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'

/** A pane with the keys of the sessions that it shows. Other panes may show the same sessions. */
export interface PaneRuntime {
  paneId: string
  key: string | null
  /** Keys of the threads in the pane's other tabs. */
  aiThreadKeys: readonly string[]
}
export type PaneRuntimes = ReadonlyMap<string, PaneRuntime>

const AI = 'ai:'
export function isAiRuntimeKey(key: string | null): key is string {
  return key?.startsWith(AI) ?? false
}

export function describePaneRuntime(leaf: LayoutLeaf): PaneRuntime {
  const key = getBindingRuntimeKey(leaf.binding, leaf.id)
  const threads = listLeafBindings(leaf).flatMap(binding =>
    binding.kind === 'ai' ? paneThreadTabs(binding) : [],
  )
  const aiThreadKeys = [...new Set(threads.map(id => AI + id))].filter(other => other !== key)
  return { paneId: leaf.id, key, aiThreadKeys }
}
export function listRuntimeKeys({ key, aiThreadKeys }: PaneRuntime): string[] {
  return [...(key ? [key] : []), ...aiThreadKeys]
}
export function getPaneBindingMap(roots: readonly (LayoutNode | null)[]): PaneRuntimes {
  return new Map(roots.flatMap(listLayoutPanes).map(leaf => [leaf.id, describePaneRuntime(leaf)]))
}

/** The runtimes that are released when the whole tree closes. */
export function listPaneRuntimeEntries(root: LayoutNode | null): PaneRuntime[] {
  return listLayoutPanes(root)
    .map(describePaneRuntime)
    .filter(({ key }) => key)
}

function has(runtime: PaneRuntime | undefined, key: string): boolean {
  return runtime !== undefined && (runtime.key === key || runtime.aiThreadKeys.includes(key))
}
export function getChangedBindings(before: PaneRuntimes, after: PaneRuntimes): PaneRuntime[] {
  return [...before.values()].flatMap(({ paneId, key, aiThreadKeys }) => {
    const now = after.get(paneId)
    if (!key || has(now, key)) return []
    return { paneId, key, aiThreadKeys: aiThreadKeys.filter(thread => !has(now, thread)) }
  })
}
/** The keys of threads that no pane shows any more. A thread that wasn't started yet has the pane's id as key. */
export function listUnseenAiKeys(gone: readonly PaneRuntime[], shown: PaneRuntimes): string[] {
  const keys = gone.flatMap(({ paneId, key, aiThreadKeys }) => [
    ...(isAiRuntimeKey(key) ? [key, AI + paneId] : []),
    ...aiThreadKeys,
  ])
  const seen = new Set([...shown.values()].flatMap(listRuntimeKeys))
  return [...new Set(keys)].filter(key => !seen.has(key))
}

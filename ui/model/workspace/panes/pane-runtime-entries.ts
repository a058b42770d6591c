import { paneThreadTabs } from '@shared/ai/thread-tabs.ts'
import { listLayoutPanes, listLeafBindings } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf, LayoutNode } from '@shared/workspace/layout-types.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'

/** A pane and what runs in it. A pane doesn't own its runtimes: others may show the same. */
export interface PaneRuntime {
  paneId: string
  key: string | null
  /** Of the threads that an AI pane has besides the one of its key. */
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

/** What closing a whole tree lets go of. */
export function listPaneRuntimeEntries(root: LayoutNode | null): PaneRuntime[] {
  return listLayoutPanes(root)
    .map(describePaneRuntime)
    .filter(({ key }) => key)
}

function has(runtime: PaneRuntime | undefined, key: string): boolean {
  return runtime !== undefined && (runtime.key === key || runtime.aiThreadKeys.includes(key))
}
/** What panes showed before and have no longer. */
export function getChangedBindings(before: PaneRuntimes, after: PaneRuntimes): PaneRuntime[] {
  return [...before.values()].flatMap(({ paneId, key, aiThreadKeys }) => {
    const now = after.get(paneId)
    if (!key || has(now, key)) return []
    return { paneId, key, aiThreadKeys: aiThreadKeys.filter(thread => !has(now, thread)) }
  })
}
/** The threads among those runtimes that nobody shows; a fresh one goes by the name of its pane. */
export function listUnseenAiKeys(gone: readonly PaneRuntime[], shown: PaneRuntimes): string[] {
  const keys = gone.flatMap(({ paneId, key, aiThreadKeys }) => [
    ...(isAiRuntimeKey(key) ? [key, AI + paneId] : []),
    ...aiThreadKeys,
  ])
  const seen = new Set([...shown.values()].flatMap(listRuntimeKeys))
  return [...new Set(keys)].filter(key => !seen.has(key))
}

import { normalizeThreadContexts, normalizeThreadTabs, paneThreadTabs } from '@shared/ai/thread-tabs.ts'
import { dropAbsentFields } from '@shared/value-coercers.ts'
import { bindLeaf, findLeaf, mapLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'
import type { AiBinding, PaneBinding } from '@shared/workspace/pane-binding-types.ts'

/** The settings of an AI pane that are merged into the saved one. */
function pickAiSessionSettings(binding: AiBinding) {
  const { cwd, provider, projectRootPath, target } = binding
  const { model, effort, speed, mode, permissionMode, extendedContext } = binding
  const where = { cwd, provider, projectRootPath, target }
  return { ...where, model, effort, speed, mode, permissionMode, extendedContext }
}

/**
 * Updates a saved AI pane with the changes made in the open one. Null if there are none, or if the panes don't belong together.
 */
export function mergeAiBindings(stored: PaneBinding | null, live: PaneBinding | null): AiBinding | null {
  if (stored?.kind !== 'ai' || live?.kind !== 'ai') return null
  const threads = paneThreadTabs(live)
  const sharesThread =
    live.threadId && stored.threadId && paneThreadTabs(stored).some(id => threads.includes(id))
  if (!sharesThread && (stored.provider !== live.provider || stored.cwd !== live.cwd)) return null

  const source = live.threadId ? live : stored
  const threadId = live.threadId ?? stored.threadId
  const threadTabs = normalizeThreadTabs(live.threadTabs, threadId)
  const { threadTabs: _, threadContexts: __, ...rest } = stored
  const merged: AiBinding = dropAbsentFields({
    ...rest,
    ...pickAiSessionSettings(source),
    threadId,
    ...(threadTabs && { threadTabs }),
  })
  const threadContexts = normalizeThreadContexts(source.threadContexts, merged)
  if (threadContexts) merged.threadContexts = threadContexts
  const textOf = ({ threadId: id, threadTabs: tabs, threadContexts: contexts, ...binding }: AiBinding) =>
    JSON.stringify([
      id,
      tabs ?? null,
      contexts ?? null,
      Object.values(pickAiSessionSettings(binding as AiBinding)),
    ])
  return textOf(merged) === textOf(stored) ? null : merged
}

/** Updates the threads of a saved layout to those of the open one. Returns the same tree if nothing changed. */
export function mergeDashboardAiBindings(
  saved: LayoutNode | null,
  open: LayoutNode | null,
): LayoutNode | null {
  return (
    saved &&
    mapLayoutPanes(saved, leaf => {
      const merged = mergeAiBindings(leaf.binding, findLeaf(open, leaf.id)?.binding ?? null)
      return merged ? bindLeaf(leaf, merged) : leaf
    })
  )
}

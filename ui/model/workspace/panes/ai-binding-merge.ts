import { normalizeThreadContexts, normalizeThreadTabs, paneThreadTabs } from '@shared/ai/thread-tabs.ts'
import { dropAbsentFields } from '@shared/value-coercers.ts'
import { bindLeaf, findLeaf, mapLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'
import type { AiBinding, PaneBinding } from '@shared/workspace/pane-binding-types.ts'

/** What a pane keeps of how its thread runs. */
function pickAiSessionSettings(binding: AiBinding) {
  const { cwd, provider, projectRootPath, target } = binding
  const { model, effort, speed, mode, permissionMode, extendedContext } = binding
  const where = { cwd, provider, projectRootPath, target }
  return { ...where, model, effort, speed, mode, permissionMode, extendedContext }
}

/** A saved pane with an agent as it went on since; null when it didn't, or when the two are not the same pane. */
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

/** A saved layout in which every thread is where it is in the open one; the same tree when nothing has moved on. */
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

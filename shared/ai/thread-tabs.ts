/*
 * Keeps the tabs of an AI pane, and the folder and agent of each tab, in one compact form. The
 * active thread takes its context from the binding itself; after normalizing, `threadContexts`
 * holds entries just for other tabs that differ from it, and a tab without an entry falls back to
 * the binding. The functions that edit a binding collect ids and contexts and hand them to
 * `withThreads`, which removes duplicates and redundant entries.
 */
import { dropAbsentFields, isPlainRecord } from '../value-coercers.ts'
import type { AiBinding, AiThreadContext, PaneBinding } from '../workspace/pane-binding-types.ts'

type Contexts = Record<string, AiThreadContext>

/** The threads shown as tabs of an AI pane; null for fewer than two. */
export function normalizeThreadTabs(value: unknown, activeThreadId: string | null): string[] | null {
  if (!Array.isArray(value)) return null
  // The active thread is appended last and the set keeps first positions, so an id already among
  // the tabs stays in place: [' a ', 'b'] with active 'a' gives ['a', 'b'], while ['a'] with
  // active 'a' gives null.
  const texts = [...(value as unknown[]), activeThreadId].filter(id => typeof id === 'string')
  const ids = [...new Set(texts.map(id => id.trim()))].filter(Boolean)
  return ids.length < 2 ? null : ids
}
export function paneThreadTabs({
  threadId,
  threadTabs,
}: Pick<AiBinding, 'threadId' | 'threadTabs'>): readonly string[] {
  if (threadTabs?.length) return threadTabs
  return threadId ? [threadId] : []
}

const ownContext = ({ cwd, provider, projectRootPath }: AiThreadContext): AiThreadContext => ({
  cwd,
  provider,
  projectRootPath,
})
/** The folder and agent of one of a pane's threads. */
export function threadContextOf(binding: AiBinding, threadId: string): AiThreadContext {
  return (threadId !== binding.threadId && binding.threadContexts?.[threadId]) || ownContext(binding)
}
function isSameContext(a: AiThreadContext, b: AiThreadContext): boolean {
  return a.cwd === b.cwd && a.provider === b.provider && a.projectRootPath === b.projectRootPath
}
function readContext(value: unknown): AiThreadContext | null {
  if (!isPlainRecord(value)) return null
  const { cwd, provider, projectRootPath = null } = value
  if (typeof cwd !== 'string' || !cwd || typeof provider !== 'string' || !provider) return null
  if (projectRootPath !== null && typeof projectRootPath !== 'string') return null
  return { cwd, provider, projectRootPath }
}

/** The folders and agents of the other tabs, if they differ from the pane's own. */
export function normalizeThreadContexts(value: unknown, binding: AiBinding): Contexts | null {
  if (!isPlainRecord(value)) return null
  const contexts = paneThreadTabs(binding).flatMap(id => {
    // `Object.hasOwn` keeps an id such as "constructor" from finding an inherited property.
    const context = id === binding.threadId || !Object.hasOwn(value, id) ? null : readContext(value[id])
    return context && !isSameContext(context, binding) ? [[id, context] as const] : []
  })
  return contexts.length ? Object.fromEntries(contexts) : null
}
function withThreads(binding: AiBinding, tabs: readonly string[], contexts: Contexts): AiBinding {
  // Both old fields are taken out first, because a null result below adds no field and the old
  // value would otherwise survive.
  const { threadTabs: _, threadContexts: __, ...rest } = binding
  const threadTabs = normalizeThreadTabs(tabs, binding.threadId)
  const next: AiBinding = { ...rest, ...(threadTabs && { threadTabs }) }
  // Needs the tabs already set in `next`: a context whose id is no longer a tab is dropped here.
  const threadContexts = normalizeThreadContexts(contexts, next)
  return threadContexts ? { ...next, threadContexts } : next
}

/** Changes the folder or agent of a thread in another tab, or its id. Returns null when nothing changes. */
export function setThreadTabContext(
  binding: AiBinding,
  threadId: string,
  patch: Partial<AiThreadContext> & { threadId?: string },
): AiBinding | null {
  const tabs = paneThreadTabs(binding)
  if (threadId === binding.threadId || !tabs.includes(threadId)) return null
  const { threadId: nextId = threadId, ...changes } = patch
  const { [threadId]: _, ...others } = binding.threadContexts ?? {}
  const known = threadContextOf(binding, threadId)
  const context = { ...known, ...dropAbsentFields(changes) }
  if (nextId === threadId && isSameContext(context, known)) return null
  // Renaming to the id of another tab merges the two: b to c in [a, b, c] gives [a, c, c], then
  // [a, c], and c takes over b's context.
  return withThreads(
    binding,
    tabs.map(id => (id === threadId ? nextId : id)),
    { ...others, [nextId]: context },
  )
}

/** Reads a pane's threads as an older version stored them, by environment. They become tabs and keep their folders. */
export function pruneThreadTabContexts(
  binding: AiBinding,
  parked: Record<string, PaneBinding> | null,
): { binding: AiBinding; parked: Record<string, PaneBinding> | null } {
  const entries = Object.entries(parked ?? {})
  const folded = entries.flatMap(([, other]) => (other.kind === 'ai' ? other : []))
  if (!binding.threadId || !folded.length) return { binding, parked }
  const tabs = [...paneThreadTabs(binding)]
  const contexts: Contexts = { ...binding.threadContexts }
  for (const other of folded)
    for (const id of paneThreadTabs(other)) {
      // The first holder of an id wins, so the pane's own tabs keep their contexts.
      if (tabs.includes(id)) continue
      tabs.push(id)
      // Resolved against the pane it came from; otherwise a thread without an entry there would
      // take on the folder and agent of `binding`.
      contexts[id] = threadContextOf(other, id)
    }
  const kept = entries.filter(([, other]) => other.kind !== 'ai')
  return {
    binding: withThreads(binding, tabs, contexts),
    parked: kept.length ? Object.fromEntries(kept) : null,
  }
}

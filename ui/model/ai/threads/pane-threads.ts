import {
  normalizeThreadContexts,
  normalizeThreadTabs,
  paneThreadTabs,
  threadContextOf,
} from '@shared/ai/thread-tabs.ts'
import { createThreadId } from '@shared/ids.ts'
import { dropAbsentFields } from '@shared/value-coercers.ts'
import type { AiBinding, PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { isAiSessionView, type PageAiSession } from '../page-session.ts'

/** What a session tells the panes that show it; null takes a choice back. */
export type AiBindingFields = {
  [K in Exclude<keyof AiBinding, 'kind' | 'threadTabs' | 'threadContexts'>]?: AiBinding[K] | null
}

const CHOICES = ['model', 'effort', 'speed', 'mode', 'permissionMode', 'extendedContext'] as const

/** A new thread takes the place of the old one among the pane's tabs. */
export function patchAiBinding(binding: AiBinding, fields: AiBindingFields): AiBinding {
  const { threadTabs, ...rest } = binding
  const merged = { ...rest, ...dropAbsentFields(fields) } as AiBinding
  for (const key of [...CHOICES, 'followsDefaultProvider'] as const)
    if (merged[key] === null || merged[key] === false) delete merged[key]
  const tabs = normalizeThreadTabs(
    threadTabs?.map(id => (id === binding.threadId ? (merged.threadId ?? id) : id)),
    merged.threadId,
  )
  // The tabs beside it stay where they are when the one that is shown goes elsewhere.
  return withThreadContexts(binding, { ...merged, ...(tabs && { threadTabs: tabs }) })
}

/** Whether two bindings say the same, in whatever order. */
export function isSameBinding(a: AiBinding, b: AiBinding): boolean {
  if (a === b) return true
  const keys = new Set([...Object.keys(a), ...Object.keys(b)]) as Set<keyof AiBinding>
  return [...keys].every(key => a[key] === b[key] || JSON.stringify(a[key]) === JSON.stringify(b[key]))
}

type FindSession = (threadId: string) => PageAiSession | undefined

/** Keeps where the threads work that both bindings have. */
export function withThreadContexts(former: AiBinding | null, next: AiBinding): AiBinding {
  const { threadContexts: _, ...rest } = next
  if (!former) return rest
  const kept = paneThreadTabs(former).map(id => [id, threadContextOf(former, id)] as const)
  const contexts = normalizeThreadContexts(Object.fromEntries(kept), rest)
  return contexts ? { ...rest, threadContexts: contexts } : rest
}
function withTabs(binding: AiBinding, tabs: readonly string[] | null): AiBinding {
  const { threadTabs: _, ...rest } = binding
  const threadTabs = tabs && normalizeThreadTabs(tabs, rest.threadId)
  return threadTabs ? { ...rest, threadTabs } : rest
}
/**
 * A thread of its own within the pane; `tabs` says which ones the pane has from now on. What the one before was allowed to do was
 * allowed for that one alone.
 */
export function showThread(
  former: AiBinding,
  threadId: string,
  tabs: readonly string[] | null,
  fields: AiBindingFields = {},
): AiBinding {
  const { threadTabs: _, threadContexts: __, permissionMode: ___, ...own } = former
  return withThreadContexts(former, withTabs(patchAiBinding({ ...own, threadId }, fields), tabs))
}
/** A new thread beside the `others`. */
export function beginThread(
  binding: AiBinding,
  others: readonly string[],
  findSession: FindSession,
  fields: AiBindingFields = {},
): AiBinding {
  const threadId = createThreadId()
  const shown = binding.threadId ? findSession(binding.threadId) : undefined
  // Whether its agents plan or work is the task's choice, not the person's.
  const isOfTask = isAiSessionView(shown) && shown.link
  return showThread(binding, threadId, [...others, threadId], { ...(isOfTask && { mode: null }), ...fields })
}
/** The pane goes over to another of its threads, with how that one is set. */
export function switchPaneThread(
  binding: AiBinding,
  threadId: string,
  findSession: FindSession,
  tabs: readonly string[] | null = paneThreadTabs(binding),
): AiBinding {
  if (threadId === binding.threadId) return withThreadContexts(binding, withTabs(binding, tabs))
  const session = findSession(threadId)
  const where = threadContextOf(binding, threadId)
  if (!session) return showThread(binding, threadId, tabs, where)
  const { provider, cwd, label, projectRootPath, target, model } = session
  const { effort, speed, mode, permissionMode, extendedContext } = session
  const settings = { model, effort, speed, mode, permissionMode, extendedContext }
  return showThread(binding, threadId, tabs, { provider, cwd, label, projectRootPath, target, ...settings })
}

/** Null when nothing would stay or nothing would go. */
export function threadsAfterClose(
  threads: readonly string[],
  shown: string | null,
  closed: readonly string[],
): { threadId: string; threads: string[] } | null {
  const left = threads.filter(id => !closed.includes(id))
  if (!left.length || left.length === threads.length) return null
  const at = shown === null ? -1 : threads.indexOf(shown)
  const after = threads.slice(Math.max(0, at)).find(id => left.includes(id))
  const before = threads.slice(0, Math.max(0, at)).findLast(id => left.includes(id))
  return { threadId: after ?? before ?? left[0]!, threads: left }
}
/** The tabs of a pane that goes on with another thread; null when it starts with that one alone. */
export function threadTabsForReuse(
  former: PaneBinding | null,
  threadId: string,
  { contextChanged, isReplaced }: { contextChanged: boolean; isReplaced: boolean },
): string[] | null {
  if (contextChanged || former?.kind !== 'ai' || !former.threadId) return null
  const threads = paneThreadTabs(former)
  const next = isReplaced
    ? [...new Set(threads.map(id => (id === former.threadId ? threadId : id)))]
    : [...new Set([...threads, threadId])]
  return next.length < 2 ? null : next
}

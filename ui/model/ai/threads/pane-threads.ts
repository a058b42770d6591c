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

/** Fields of a session that are copied to the bindings of the panes that show it. Null removes a setting. */
export type AiBindingFields = {
  [K in Exclude<keyof AiBinding, 'kind' | 'threadTabs' | 'threadContexts'>]?: AiBinding[K] | null
}

const CHOICES = ['model', 'effort', 'speed', 'mode', 'permissionMode', 'extendedContext'] as const

/** Updates fields of a pane's binding. If the thread changes, it also takes the place of the old one in the thread tabs. */
export function patchAiBinding(binding: AiBinding, fields: AiBindingFields): AiBinding {
  const { threadTabs, ...rest } = binding
  const merged = { ...rest, ...dropAbsentFields(fields) } as AiBinding
  for (const key of [...CHOICES, 'followsDefaultProvider'] as const)
    if (merged[key] === null || merged[key] === false) delete merged[key]
  const tabs = normalizeThreadTabs(
    threadTabs?.map(id => (id === binding.threadId ? (merged.threadId ?? id) : id)),
    merged.threadId,
  )
  // The other tabs keep their own folders when the shown thread moves to another.
  return withThreadContexts(binding, { ...merged, ...(tabs && { threadTabs: tabs }) })
}

export function isSameBinding(a: AiBinding, b: AiBinding): boolean {
  if (a === b) return true
  const keys = new Set([...Object.keys(a), ...Object.keys(b)]) as Set<keyof AiBinding>
  return [...keys].every(key => a[key] === b[key] || JSON.stringify(a[key]) === JSON.stringify(b[key]))
}

type FindSession = (threadId: string) => PageAiSession | undefined

/** Carries over the folders of those threads that the pane had before and still has. */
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
 * Shows another thread in the pane, whose thread tabs are `tabs` from now on. The permission mode isn't carried over: it was
 * granted to the former thread only.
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
export function beginThread(
  binding: AiBinding,
  others: readonly string[],
  findSession: FindSession,
  fields: AiBindingFields = {},
): AiBinding {
  const threadId = createThreadId()
  const shown = binding.threadId ? findSession(binding.threadId) : undefined
  // The task has set the mode of its thread. The person didn't choose it, so the new thread doesn't inherit it.
  const isOfTask = isAiSessionView(shown) && shown.link
  return showThread(binding, threadId, [...others, threadId], { ...(isOfTask && { mode: null }), ...fields })
}
/** Shows another of the pane's threads with that thread's own settings. */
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

/** The thread tabs after closing some, and the one to show; null when none would remain or none was closed. */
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
/** The thread tabs of a pane that is reused for another thread; null when only that thread remains. */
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

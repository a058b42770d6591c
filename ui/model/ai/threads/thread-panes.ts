import { normalizeThreadTabs, normalizeThreadContexts, paneThreadTabs } from '@shared/ai/thread-tabs.ts'
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { dropAbsentFields } from '@shared/value-coercers.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { AiBinding } from '@shared/workspace/pane-binding-types.ts'
import { threadIdOfSessionKey } from './session-keys.ts'

export interface ThreadPane {
  tabId: string
  paneId: string
  /** Whether the pane shows this thread, not another of its tabs. */
  isActiveThread: boolean
}

function* aiPanes(tabs: readonly WorkspaceTab[]) {
  for (const { id: tabId, root } of tabs)
    for (const { id: paneId, binding } of listLayoutPanes(root))
      if (binding?.kind === 'ai') yield { tabId, paneId, binding }
}

/** A session that has no thread yet goes by the id of its pane. */
export function findAiBindingForSessionKey(tabs: readonly WorkspaceTab[], key: string): AiBinding | null {
  const id = threadIdOfSessionKey(key)
  if (id === null) return null
  for (const { paneId, binding } of aiPanes(tabs))
    if (paneId === id || binding.threadId === id) return binding
  return null
}
export function findAiPaneForThread(tabs: readonly WorkspaceTab[], threadId: string): ThreadPane | null {
  let beside: ThreadPane | null = null
  for (const { tabId, paneId, binding } of aiPanes(tabs)) {
    if (binding.threadId === threadId) return { tabId, paneId, isActiveThread: true }
    if (paneThreadTabs(binding).includes(threadId)) beside ??= { tabId, paneId, isActiveThread: false }
  }
  return beside
}

/** What a session tells the panes that show it; null takes a choice back. */
export type AiBindingFields = {
  [K in Exclude<keyof AiBinding, 'kind' | 'threadTabs' | 'threadContexts'>]?: AiBinding[K] | null
}

const CHOICES = ['model', 'effort', 'speed', 'mode', 'permissionMode', 'extendedContext'] as const

/** A new thread takes the place of the old one among the pane's tabs. */
export function patchAiBinding(binding: AiBinding, fields: AiBindingFields): AiBinding {
  const { threadTabs, threadContexts, ...rest } = binding
  const merged = { ...rest, ...dropAbsentFields(fields) } as AiBinding
  for (const key of [...CHOICES, 'followsDefaultProvider'] as const)
    if (merged[key] === null || merged[key] === false) delete merged[key]
  const tabs = normalizeThreadTabs(
    threadTabs?.map(id => (id === binding.threadId ? (merged.threadId ?? id) : id)),
    merged.threadId,
  )
  const next: AiBinding = { ...merged, ...(tabs && { threadTabs: tabs }) }
  const contexts = normalizeThreadContexts(threadContexts, next)
  return contexts ? { ...next, threadContexts: contexts } : next
}

/** Whether two bindings say the same, in whatever order. */
export function isSameBinding(a: AiBinding, b: AiBinding): boolean {
  if (a === b) return true
  const keys = new Set([...Object.keys(a), ...Object.keys(b)]) as Set<keyof AiBinding>
  return [...keys].every(key => a[key] === b[key] || JSON.stringify(a[key]) === JSON.stringify(b[key]))
}

import { paneThreadTabs } from '@shared/ai/thread-tabs.ts'
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { AiBinding } from '@shared/workspace/pane-binding-types.ts'
import { threadIdOfSessionKey } from './session-keys.ts'

export interface ThreadPane {
  tabId: string
  paneId: string
  /** Whether the pane shows this thread now, rather than having it in another tab. */
  isActiveThread: boolean
}

function* aiPanes(tabs: readonly WorkspaceTab[]) {
  for (const { id: tabId, root } of tabs)
    for (const { id: paneId, binding } of listLayoutPanes(root))
      if (binding?.kind === 'ai') yield { tabId, paneId, binding }
}

/** Finds the binding by the thread's id, or by the pane's id while the session has no thread. */
export function findAiBindingForSessionKey(tabs: readonly WorkspaceTab[], key: string): AiBinding | null {
  const id = threadIdOfSessionKey(key)
  if (id === null) return null
  for (const { paneId, binding } of aiPanes(tabs))
    if (paneId === id || binding.threadId === id) return binding
  return null
}
export const listOpenThreads = (tabs: readonly WorkspaceTab[]): string[] =>
  [...aiPanes(tabs)].flatMap(({ binding }) => paneThreadTabs(binding))
export function findAiPaneForThread(tabs: readonly WorkspaceTab[], threadId: string): ThreadPane | null {
  let beside: ThreadPane | null = null
  for (const { tabId, paneId, binding } of aiPanes(tabs)) {
    if (binding.threadId === threadId) return { tabId, paneId, isActiveThread: true }
    if (paneThreadTabs(binding).includes(threadId)) beside ??= { tabId, paneId, isActiveThread: false }
  }
  return beside
}

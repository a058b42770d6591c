/*
 * Carries a thread's provider, folders and settings between sessions, the AI panes bound to it and
 * the backend. Local changes reach the layouts through `updateSessionBindings` and the backend
 * through `broadcastPromptState`. Incoming states, single or loaded as a list, go through
 * `applyAiPromptStateChanged`, which updates sessions first and then bindings.
 */
import type { AiSession } from '@shared/ai/session-records.ts'
import type { AiPromptState } from '@shared/ai/session-spec.ts'
import { setThreadTabContext } from '@shared/ai/thread-tabs.ts'
import { mapLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { AiBinding } from '@shared/workspace/pane-binding-types.ts'
import { isAiSessionView } from '@/model/ai/page-session.ts'
import { threadIdOfSessionKey } from '@/model/ai/threads/session-keys.ts'
import { type AiBindingFields, isSameBinding, patchAiBinding } from '@/model/ai/threads/pane-threads.ts'
import { allTabs } from '@/model/workspace/tabs/tab-lookup.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { createStaleResultGuard } from '../../app/stale-results.ts'
import type { AiContext } from '../ai-context.ts'

/** Keeps the agent, folder and settings that were chosen for a thread the same in all of its panes, also in other windows. */
export interface PaneBindings {
  updateSessionBindings: (key: string, fields: AiBindingFields) => void
  broadcastPromptState: (session: AiSession) => void
  applyAiPromptStateChanged: (promptState: AiPromptState) => void
  loadActiveAiPromptStates: () => Promise<void>
}

/**
 * The fields that `syncSessionSpecFromView` compares and copies. A new setting must be added here
 * and in `promptStatePayload`, or sessions won't take it over. `threadId` is left out because
 * sessions are matched by it.
 */
const FIELDS = [
  'provider',
  'cwd',
  'projectRootPath',
  'target',
  'model',
  'effort',
  'speed',
  'mode',
  'permissionMode',
  'extendedContext',
] as const

function promptStatePayload(session: AiPromptState): AiPromptState {
  const { provider, cwd, projectRootPath, target, threadId } = session
  const { model, effort, speed, mode, permissionMode, extendedContext } = session
  return {
    provider,
    cwd,
    projectRootPath,
    target,
    threadId,
    model,
    effort,
    speed: speed ?? null,
    mode,
    permissionMode,
    extendedContext,
  }
}
/**
 * Changes the session in place and returns whether a field differed. Null and undefined count as
 * equal, so an undefined `speed` isn't overwritten with null.
 */
function syncSessionSpecFromView(session: AiSession, promptState: AiPromptState): boolean {
  const wanted = promptStatePayload(promptState)
  const changed = FIELDS.filter(field => (session[field] ?? null) !== (wanted[field] ?? null))
  for (const field of changed) Object.assign(session, { [field]: wanted[field] })
  return changed.length > 0
}

export function createPaneBindings({ state, store, ai }: AiContext): PaneBindings {
  /** Changes which thread and settings AI panes are bound to. `edit` returns the same object to leave a pane unchanged. */
  function editBindings(edit: (binding: AiBinding, paneId: string) => AiBinding): void {
    for (const tab of allTabs(state)) {
      if (!tab.root) continue
      const root = mapLayoutPanes(tab.root, leaf => {
        if (leaf.binding?.kind !== 'ai') return leaf
        const binding = edit(leaf.binding, leaf.id)
        return isSameBinding(binding, leaf.binding) ? leaf : { ...leaf, binding }
      })
      if (store.changeLayout(tab, root)) store.markDashboardDirty(tab)
    }
  }

  function applyAiPromptStateChanged(promptState: AiPromptState): void {
    for (const session of Object.values(state.aiSessions)) {
      if (session.threadId !== promptState.threadId || session.purpose !== 'default') continue
      // Sessions with a backend thread get their settings from there.
      if (isAiSessionView(session)) continue
      // Must come before the sync, which copies the new provider and so makes the two equal.
      if (session.provider !== promptState.provider)
        ai.resetBackendSession(session, { clearConfigOptions: true })
      syncSessionSpecFromView(session, promptState)
    }
    const fields = promptStatePayload(promptState)
    editBindings(binding =>
      binding.threadId === promptState.threadId ? patchAiBinding(binding, fields) : binding,
    )
  }

  return {
    updateSessionBindings(key, fields) {
      const id = threadIdOfSessionKey(key)
      if (id === null) return
      const { threadId, cwd, provider, projectRootPath } = fields
      // Empty or missing values are left out, except that a `projectRootPath` of null is passed on
      // and only undefined is dropped.
      const context = {
        ...(threadId && { threadId }),
        ...(cwd && { cwd }),
        ...(provider && { provider }),
        ...(projectRootPath !== undefined && { projectRootPath }),
      }
      // A pane that has this id or is bound to this thread takes all the fields. Others get only
      // `context`, and stay as they are if `setThreadTabContext` returns null or undefined.
      editBindings((binding, paneId) =>
        paneId === id || binding.threadId === id
          ? patchAiBinding(binding, fields)
          : (setThreadTabContext(binding, id, context) ?? binding),
      )
    },
    broadcastPromptState(session) {
      if (session.purpose !== 'default' || !session.threadId.trim()) return
      invokeBackend('broadcast_ai_prompt_state', { payload: promptStatePayload(session) }).catch(
        (error: unknown) => console.warn('[ai-session] broadcast prompt state failed:', error),
      )
    },
    applyAiPromptStateChanged,
    async loadActiveAiPromptStates() {
      // Created before the request, so that it can tell after the wait whether the result still
      // counts. An outdated list is dropped as a whole.
      const isCurrent = createStaleResultGuard(state)
      const states = await invokeBackend('list_active_ai_prompt_states')
      if (isCurrent()) states.forEach(applyAiPromptStateChanged)
    },
  }
}

/*
 * Carries out the actions that leave the agent editor or depend on a saved agent: going back,
 * trying the agent in a thread, opening its file and moving it to another scope. Each relies on
 * `flush` from the autosave, which tells whether the draft could be saved, and stops or asks if it
 * couldn't. As saving takes time, the editor may be closed meanwhile; actions that would then
 * change the app's state check for that first.
 */
import type { AgentScope } from '@shared/agents/agent-definition.ts'
import { isSameAgentScope, validateAgentHandle } from '@shared/agents/agent-handle.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { computed, type ComputedRef, onScopeDispose, type Ref } from 'vue'
import { useAttempt } from '@/components/Common/useAttempt.ts'
import { cloneAgent } from '@/model/agents/agent-drafts.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { useAgentDefinitions } from '@/store/agents/agent-definitions.ts'
import { useAgentDraftEditor } from '@/store/agents/agent-draft-editor.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import { isLocalDesktopHost } from '@/store/app/open-local.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useOpenFileRouting } from '@/store/workspace/routing/open-file-routing.ts'
import type { AgentEditorAutosave } from './useAgentEditorAutosave.ts'

export interface AgentEditorActions {
  busy: Readonly<Ref<boolean>>
  scopeError: Readonly<Ref<string>>
  canOpenFile: ComputedRef<boolean>
  back: () => Promise<void>
  tryInThread: () => Promise<void>
  /** Saves the agent and opens its file. With `asItIs`, the file is opened without saving. */
  openFile: (options?: { asItIs?: boolean }) => Promise<void>
  moveTo: (scope: AgentScope) => Promise<void>
}

/** Actions of the agent editor. They save pending changes first. */
export function useAgentEditorActions({
  dirty,
  discard,
  draft,
  flush,
  handleError,
  nameError,
  reset,
  saveError,
}: AgentEditorAutosave): AgentEditorActions {
  const store = useAgentDefinitions()
  const editor = useAgentDraftEditor()
  const toasts = useToastQueue()
  const { activeSpace, closeSettings, openSpace, startRailThread } = useVelmora()
  const { openFile } = useOpenFileRouting()
  const { attempt, error: scopeError, pending: busy } = useAttempt()
  // Set once the editor's scope is disposed. It is checked after waiting, so a late result doesn't
  // navigate or reset a draft nobody is editing.
  let isGone = false
  onScopeDispose(() => (isGone = true))

  // The first existing error in the order name, handle, save; an empty string if there is none.
  const fault = () => nameError.value ?? handleError.value ?? saveError.value ?? ''
  const canOpenFile = computed(() => !!draft.value.path && isLocalDesktopHost())
  return {
    busy,
    scopeError,
    canOpenFile,
    async back() {
      const { description, id, instructions, name } = draft.value
      // A new agent without any input is discarded without asking.
      const isEmpty = !id && !dirty.value && ![name, description, instructions].some(text => text.trim())
      // Tried in order, stopping at the first success: an empty draft needs no saving, and the
      // question appears only if saving failed.
      const isLeft =
        isEmpty ||
        (await flush()) ||
        (await askConfirmation({
          title: 'Discard changes?',
          description: `${name.trim() || 'This agent'} can’t be saved as it is. ${fault()}`.trim(),
          confirmLabel: 'Discard',
          cancelLabel: 'Keep editing',
          confirmColor: 'error',
        }))
      if (!isLeft || isGone) return
      discard()
      Object.assign(editor, { editingAgentId: null, newDraft: null })
    },
    async tryInThread() {
      // A thread is started only with a saved agent.
      if (!(await flush()) || isGone) return
      const { scope } = draft.value
      // The agent's project is opened before the thread starts, because a project agent belongs to
      // that project. An agent of another scope stays in the current space.
      if (scope.kind === 'project' && scope.projectId !== activeSpace.value) openSpace(scope.projectId)
      // The thread gets a copy, so it doesn't share the draft object with the editor.
      startRailThread({ agent: cloneAgent(draft.value) })
      void closeSettings()
    },
    async openFile({ asItIs = false } = {}) {
      if (!canOpenFile.value || !(asItIs || (await flush()))) return
      // Read after saving rather than before, since the save may have changed the draft.
      const { path } = draft.value
      if (!path) return
      try {
        await openFile({ kind: 'file', text: path, path, line: null, column: null }, null)
      } catch (error) {
        toasts.add({ title: 'Could not open agent file', description: toErrorMessage(error), color: 'error' })
      }
    },
    async moveTo(scope) {
      if (busy.value || isSameAgentScope(scope, draft.value.scope)) return
      scopeError.value = ''
      // An agent that was never saved has no file to move; its new scope is simply used by the
      // next save.
      if (!draft.value.id) {
        draft.value.scope = scope
        return
      }
      const before = draft.value.id
      // The handle is checked against the agents of the target scope before anything is saved. The
      // agent's own ID is passed along so that it can be told apart from the others.
      scopeError.value = validateAgentHandle(draft.value.handle, scope, store.agents, before) ?? ''
      if (scopeError.value) return
      // The draft is saved in its old scope first, then again with the new one, and the editor
      // continues with what the store returns. If the first save fails, the agent stays where it
      // is.
      await attempt(async () => {
        // The agent keeps its ID, so references to it stay valid.
        if ((await flush()) && !isGone) reset(await store.save({ ...cloneAgent(draft.value), scope }))
      })
    },
  }
}

/*
 * Lets people create, edit and delete the scripts that a project keeps. Creating and editing share
 * one dialog, whose draft, target and error live in the state: opening fills them, and confirming
 * reads them and sends the script to the backend. Deleting first looks for running sessions, asks
 * what to do with them, and afterwards offers to undo the deletion.
 */
import type { AppState } from '@/model/app/app-state.ts'
import { findScriptIn } from '@/model/workspace/tabs.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { recordError } from '../app/app-log.ts'
import { askConfirmation } from '../app/confirmation.ts'
import { createUndoToastManager } from '../app/undo-toasts.ts'
import { changeAppData } from './app-data.ts'

export interface ProjectScriptsSlice {
  /** Asks for a command that the project keeps. */
  createProjectScript: (projectId: string) => void
  editProjectScript: (projectId: string, scriptId: string) => void
  /** Saves what stands in the dialog, which stays open with the reason when it can't be saved. */
  confirmProjectScript: () => Promise<void>
  deleteProjectScript: (projectId: string, scriptId: string) => Promise<void>
}

/** Where scripts run now, whether panes show them or not. */
export async function findRuns(
  scriptIds: readonly string[],
): Promise<{ label: string; sessionId: string }[]> {
  const items = await invokeBackend('list_activity')
  // Entries without a session or a way to stop them are left out, as stopRuns could do nothing
  // with them.
  return items.flatMap(({ binding, label, sessionId, stop }) =>
    binding?.kind === 'script' && scriptIds.includes(binding.scriptId) && sessionId && stop
      ? [{ label, sessionId }]
      : [],
  )
}
/**
 * Rejects as soon as one session can't be stopped. When deleting, this keeps the script from being
 * removed.
 */
export async function stopRuns(runs: readonly { sessionId: string }[]): Promise<void> {
  await Promise.all(runs.map(({ sessionId }) => invokeBackend('stop_session', { sessionId })))
}

export function createProjectScriptsSlice(state: AppState): ProjectScriptsSlice {
  const showUndoToast = createUndoToastManager(state, useToastQueue)

  // Sets the whole state of the dialog, so no draft or error from an earlier use remains. A
  // scriptId of null stands for a new script.
  function open(projectId: string, scriptId: string | null, draft: AppState['customScriptDraft']): void {
    state.customScriptDraft = draft
    state.customScriptTarget = { mode: 'project', projectId, scriptId }
    state.customScriptError = null
    state.customScriptModalOpen = true
  }
  return {
    createProjectScript(projectId) {
      const path = state.data.projects.find(({ id }) => id === projectId)?.path ?? ''
      open(projectId, null, { name: '', command: '', cwd: path })
    },
    editProjectScript(projectId, scriptId) {
      const script = findScriptIn(state.data.projects, scriptId)
      if (script) open(projectId, scriptId, { name: script.label, command: script.command, cwd: script.cwd })
    },
    async confirmProjectScript() {
      // Without a target this reads from an empty object, so projectId is undefined and the next
      // check ends the method.
      const { projectId, scriptId } = (state.customScriptTarget ?? {}) as Record<string, string | null>
      const { name, command, cwd } = state.customScriptDraft
      // A name or command of blanks only counts as missing. The dialog then stays open without an
      // error.
      if (!projectId || !name.trim() || !command.trim()) return
      // The id is only included when editing; for a new script the backend receives none.
      const script = {
        ...(scriptId && { id: scriptId }),
        label: name.trim(),
        command: command.trim(),
        cwd: cwd.trim(),
      }
      try {
        const idsOf = () =>
          state.data.projects
            .filter(({ id }) => id === projectId)
            .flatMap(({ scriptGroups }) => scriptGroups.flatMap(({ scripts }) => scripts.map(({ id }) => id)))
        // Must be collected before the change, as the new script is found by comparing ids. With
        // dev before and dev and test after, test is revealed. An edit adds no id, so it reveals
        // nothing.
        const before = new Set(idsOf())
        await changeAppData(state, invokeBackend('upsert_project_script', { projectId, script }))
        const added = idsOf().find(id => !before.has(id))
        if (added) state.projectScriptReveal = { projectId, scriptId: added }
        state.customScriptModalOpen = false
        state.customScriptTarget = null
      } catch (error) {
        // The target is still set here, so the person can correct the draft and confirm again.
        state.customScriptError = toErrorMessage(error)
      }
    },
    async deleteProjectScript(projectId, scriptId) {
      const script = findScriptIn(state.data.projects, scriptId)
      if (!script) return
      // Copied before the deletion, because undoing needs these values when the script is no
      // longer in the state.
      const { id, label, command, cwd } = script
      try {
        const runs = await findRuns([scriptId])
        const answer = await askConfirmation({
          title: 'Delete script',
          confirmColor: 'error',
          ...(runs.length
            ? {
                description: `"${label}" is running. Deleting keeps it running until you stop it from Activity.`,
                confirmLabel: 'Stop and delete',
                secondaryLabel: 'Delete only',
              }
            : { description: `Delete "${label}"?`, confirmLabel: 'Delete' }),
        })
        if (!answer) return
        // True means "Stop and delete" when something runs, and a plain "Delete" otherwise, where
        // the list is empty and nothing is stopped. The answer 'secondary' skips this step and
        // leaves the sessions running.
        if (answer === true) await stopRuns(runs)
        await changeAppData(state, invokeBackend('delete_project_script', { projectId, scriptId }))
      } catch (error) {
        // Returns here so that no toast reports a deletion that failed.
        return recordError(state, 'projects', error)
      }
      showUndoToast({
        title: 'Script deleted',
        description: `"${label}" was deleted.`,
        // Nothing is left to do when the toast expires, as the script was already deleted. Undoing
        // saves it again under its old id, but doesn't restart stopped sessions.
        finalize: () => {},
        undo: () =>
          changeAppData(
            state,
            invokeBackend('upsert_project_script', { projectId, script: { id, label, command, cwd } }),
          ),
      })
    },
  }
}

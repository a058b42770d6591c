/*
 * Creates, edits, deletes, stops and restarts the custom scripts of a project. Opening the dialog
 * puts a draft and a target into the app state; confirming reads both back, sends the script to
 * the backend and closes the dialog. The identity of the target object tells a running save
 * whether the dialog is still its own. Scripts are looked up only in groups of the source type
 * `custom`, so the id of another script leads to no action.
 */
import type { CommandPayload } from '@shared/contract/index.ts'
import type { Project, ProjectScript } from '@shared/contract/workspace.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { scriptIdAliases } from '@/model/terminals/script-ids.ts'
import { paneDisplayStatus } from '@/model/terminals/script-status.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { recordError } from '../../app/app-log.ts'
import { askConfirmation } from '../../app/confirmation.ts'
import { createUndoToastManager } from '../../app/undo-toasts.ts'
import type { SpaceTabs } from '../base/space-tabs.ts'
import type { WorkspaceSelectors } from '../base/workspace-selectors.ts'
import type { PaneOpeners } from '../panes/pane-openers.ts'
import type { ProjectSpacesSlice } from '../../explorer/project-spaces-slice.ts'
import type { TerminalSessionsSlice } from '../../terminals/terminal-sessions-slice.ts'
import type { ExplorerPanelsSlice } from '../../explorer/explorer-panels-slice.ts'
import { changeAppData } from '../base/app-data.ts'

/** Functions for scripts that the user has added to a project. Those from the project's own files can't be changed here. */
export interface ProjectScriptsSlice {
  createProjectScript: (projectId: string) => void
  editProjectScript: (projectId: string, scriptId: string) => void
  /** Saves the script in the dialog, and restarts it if wanted. If either fails, the dialog stays open and shows the error. */
  confirmProjectScript: (restart?: boolean) => Promise<void>
  deleteProjectScript: (projectId: string, scriptId: string) => Promise<void>
  isProjectScriptRunning: (projectId: string, scriptId: string) => boolean
}
type Store = Pick<SpaceTabs, 'activeSpace'> &
  Pick<WorkspaceSelectors, 'getFirstOpenScriptPane'> &
  Pick<PaneOpeners, 'openScriptInDedicatedTab'> &
  Pick<ProjectSpacesSlice, 'openSpace'> &
  Pick<TerminalSessionsSlice, 'restartScript' | 'runScript' | 'stopScript'> &
  Pick<ExplorerPanelsSlice, 'setExplorerActivePanel'>

/**
 * Joins the scripts of all custom groups into one list. An unknown project, or one without groups,
 * gives an empty list.
 */
const listOwnScripts = (project: Project | undefined): ProjectScript[] =>
  (project?.scriptGroups ?? [])
    .filter(({ sourceType }) => sourceType === 'custom')
    .flatMap(({ scripts }) => scripts)

export function createProjectScriptsSlice(state: AppState, store: Store): ProjectScriptsSlice {
  const showUndoToast = createUndoToastManager(state, useToastQueue)
  /** Scripts that are being saved, so that a second click doesn't save one twice. */
  const customScriptSavesInFlight = new Set<unknown>()

  const ownScripts = (projectId: string) =>
    listOwnScripts(state.data.projects.find(({ id }) => id === projectId))
  const findOwn = (projectId: string, scriptId: string) =>
    ownScripts(projectId).find(({ id }) => id === scriptId) ?? null

  // Serves both saving and undoing a deletion. confirmProjectScript looks for the new script in
  // `state.data` right after this resolves, so the reply must have been applied by then.
  const upsertProjectScript = (
    projectId: string,
    script: CommandPayload<'upsert_project_script'>['script'],
  ) => changeAppData(state, invokeBackend('upsert_project_script', { projectId, script }))

  // Has to set a new target object on each call, even for the same script, because
  // confirmProjectScript compares targets by identity.
  function open(projectId: string, scriptId: string | null, draft: AppState['customScriptDraft']): void {
    state.customScriptDraft = draft
    state.customScriptTarget = { mode: 'project', projectId, scriptId }
    state.customScriptError = null
    state.customScriptModalOpen = true
  }
  /** Shows the project's scripts in the explorer, so that the user sees the new one. */
  function reveal(projectId: string, scriptId: string): void {
    store.setExplorerActivePanel('scripts')
    // Without an active space, only the panel is switched.
    if (store.activeSpace.value) store.openSpace(projectId)
    state.projectScriptReveal = { scriptId, requestedAt: Date.now() }
  }

  // A running script that isn't one of the project's custom scripts also gives false.
  const isProjectScriptRunning = (projectId: string, scriptId: string) =>
    findOwn(projectId, scriptId) !== null && paneDisplayStatus(state, scriptId) === 'running'

  /** Stops a script, even if no pane shows it. */
  async function stopProjectScript(projectId: string, scriptId: string): Promise<void> {
    if (!findOwn(projectId, scriptId)) return
    // An open pane can be stopped through its id. Without one, the session has to be found first.
    const pane = store.getFirstOpenScriptPane(scriptId)
    if (pane) return store.stopScript(pane.paneId)
    const keys = scriptIdAliases(scriptId)
    const items = await invokeBackend('list_activity')
    // The backend's list is asked first, and entries without a session are skipped. What this page
    // remembers in `scriptRuntime` is only the fallback. All aliases are tried, as the script may
    // be listed under any of them.
    const sessionId =
      items.find(({ key, sessionId: id }) => id && keys.includes(key))?.sessionId ??
      keys.map(key => state.scriptRuntime[key]?.sessionId).find(id => id !== undefined)
    // If no session is found, there is nothing to stop, and the function resolves normally, so a
    // deletion or restart goes on.
    if (sessionId) await invokeBackend('stop_session', { sessionId })
  }
  // Uses the pane that already shows the script, or else opens a tab for it. It is also called for
  // a script that isn't running, which is then simply started.
  async function restartProjectScript(projectId: string, scriptId: string): Promise<void> {
    if (!findOwn(projectId, scriptId)) return
    const shown = store.getFirstOpenScriptPane(scriptId)
    if (shown) {
      const isRunning = isProjectScriptRunning(projectId, scriptId)
      return (isRunning ? store.restartScript : store.runScript)(shown.paneId)
    }
    // The script may be running without a pane. It is stopped first, because otherwise a second
    // copy would be started beside it.
    await stopProjectScript(projectId, scriptId)
    const pane = await store.openScriptInDedicatedTab(scriptId, { inCheckout: true })
    // confirmProjectScript catches this and shows the message in the dialog.
    if (!pane) throw new Error('Could not open script to restart it')
    await store.runScript(pane.paneId)
  }

  return {
    createProjectScript(projectId) {
      const project = state.data.projects.find(({ id }) => id === projectId)
      if (project) open(projectId, null, { name: '', command: '', cwd: project.path })
    },
    editProjectScript(projectId, scriptId) {
      const script = findOwn(projectId, scriptId)
      if (script) open(projectId, scriptId, { name: script.label, command: script.command, cwd: script.cwd })
    },
    // The target and the draft are read before the first `await`, so later typing or another
    // dialog doesn't change what is sent.
    async confirmProjectScript(restart = false) {
      const target = state.customScriptTarget
      const { mode, projectId, scriptId } = (target ?? {}) as Record<string, string | null>
      // The name ' dev ' is saved as 'dev', and a field with nothing but spaces counts as empty.
      const [label, command, cwd] = [
        state.customScriptDraft.name,
        state.customScriptDraft.command,
        state.customScriptDraft.cwd,
      ].map(text => text.trim()) as [string, string, string]
      // Nothing is sent if a field is empty, if no project dialog is open, or if this target is
      // already being saved. A dialog opened later has its own target, so it can be saved at the
      // same time.
      if (
        mode !== 'project' ||
        !projectId ||
        customScriptSavesInFlight.has(target) ||
        !label ||
        !command ||
        !cwd
      )
        return
      // While the script is being saved, the dialog may be closed, or opened for another script.
      const isShown = () => state.customScriptTarget === target
      state.customScriptError = null
      customScriptSavesInFlight.add(target)
      try {
        // The id of a new script is known only after the save. The ids from before reveal it: with
        // 'a' and 'b' before and 'a', 'b' and 'c' after, the new one is 'c'.
        const before = new Set(ownScripts(projectId).map(({ id }) => id))
        // A new script is sent without an id, since spreading null adds nothing. An edited one
        // keeps its id.
        const script = { ...(scriptId && { id: scriptId }), label, command, cwd }
        await upsertProjectScript(projectId, script)
        const saved = scriptId ?? ownScripts(projectId).find(({ id }) => !before.has(id))?.id
        if (saved && !scriptId && isShown()) reveal(projectId, saved)
        if (saved && restart) await restartProjectScript(projectId, saved)
        // The dialog now belongs to another script, or is closed. Resetting the state here would
        // discard the draft that is being typed.
        if (!isShown()) return
        state.customScriptModalOpen = false
        state.customScriptTarget = null
        state.customScriptDraft = { name: '', command: '', cwd: '' }
      } catch (error) {
        // An error of this save must not appear in a dialog that was opened for another script.
        if (isShown()) state.customScriptError = toErrorMessage(error)
      } finally {
        // Also runs after a failure. Otherwise the same dialog could never be confirmed again.
        customScriptSavesInFlight.delete(target)
      }
    },
    async deleteProjectScript(projectId, scriptId) {
      const script = findOwn(projectId, scriptId)
      if (!script) return
      // Copied now, because undo needs these values after the script has left the state.
      const { id, label, command, cwd } = script
      try {
        const answer = await askConfirmation({
          title: 'Delete script',
          confirmColor: 'error',
          ...(isProjectScriptRunning(projectId, scriptId)
            ? {
                description: `"${label}" is running. Deleting keeps it running until you stop it from Activity.`,
                confirmLabel: 'Stop and delete',
                secondaryLabel: 'Delete only',
              }
            : { description: `Delete "${label}"?`, confirmLabel: 'Delete' }),
        })
        if (!answer) return
        // The state is checked again, since the script may have ended while the dialog was open.
        // The answer true also comes from the plain dialog, where nothing has to be stopped.
        if (answer === true && isProjectScriptRunning(projectId, scriptId))
          await stopProjectScript(projectId, scriptId)
        await changeAppData(state, invokeBackend('delete_project_script', { projectId, scriptId }))
      } catch (error) {
        // If stopping fails, this is reached before the delete command is sent, so the script
        // stays. No undo is offered then.
        return recordError(state, 'projects', error)
      }
      showUndoToast({
        title: 'Script deleted',
        description: `"${label}" was deleted.`,
        // The former id is sent along, so this asks for the same script and not for a new one.
        undo: () => upsertProjectScript(projectId, { id, label, command, cwd }),
      })
    },
    isProjectScriptRunning,
  }
}

/*
 * Suggests setup commands for a project and runs those the user keeps selected. The backend's
 * analysis fills one shared prompt in the app state, toggling changes its set of selected ids, and
 * confirming empties the prompt before the commands run through the caller's `run`.
 */
import type { ProjectSetupCommand, ProjectSetupSource } from '@shared/contract/workspace.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { recordError } from '../../app/app-log.ts'
import { createStaleResultGuard } from '../../app/stale-results.ts'

export interface ProjectSetupSlice {
  /** If a new project needs commands that are run once, such as installing its packages, opens a dialog that suggests them. */
  queueProjectSetupPrompt: (projectId: string, source: ProjectSetupSource) => Promise<void>
  toggleProjectSetupCommand: (commandId: string, selected: boolean) => void
  /** Closes the dialog with the suggested commands, and runs the selected ones one after another. */
  confirmProjectSetup: (run: (command: ProjectSetupCommand) => Promise<unknown>) => Promise<void>
  dismissProjectSetup: () => void
}

export function createProjectSetupSlice(state: AppState): ProjectSetupSlice {
  // This reference is kept for the slice's lifetime, so `state.projectSetup` has to be changed in
  // place and not replaced.
  const prompt = state.projectSetup

  function dismissProjectSetup(): void {
    // `loadingProjectIds` is left alone, because the analysis of a project may still be running.
    Object.assign(prompt, { open: false, projectId: null, source: null, commands: [] })
    prompt.selectedCommandIds.clear()
  }
  return {
    dismissProjectSetup,
    async queueProjectSetupPrompt(projectId, source) {
      const isCurrent = createStaleResultGuard(state)
      prompt.loadingProjectIds.add(projectId)
      try {
        const commands = await invokeBackend('analyze_project_setup', { projectId, source })
        // With nothing to suggest, the dialog stays closed.
        if (!isCurrent() || !commands.length) return
        Object.assign(prompt, { open: true, projectId, source, commands })
        // All commands start out selected.
        prompt.selectedCommandIds = new Set(commands.map(({ id }) => id))
      } catch (error) {
        if (isCurrent()) recordError(state, 'projects', error)
      } finally {
        prompt.loadingProjectIds.delete(projectId)
      }
    },
    toggleProjectSetupCommand(commandId, selected) {
      if (selected) prompt.selectedCommandIds.add(commandId)
      else prompt.selectedCommandIds.delete(commandId)
    },
    async confirmProjectSetup(run) {
      // Has to be read before the dialog is dismissed, which empties both the commands and the
      // selection.
      const commands = prompt.commands.filter(({ id }) => prompt.selectedCommandIds.has(id))
      dismissProjectSetup()
      // A later command may need the result of an earlier one. If `run` rejects, the remaining
      // commands are not run.
      for (const command of commands) await run(command)
    },
  }
}

import type { ShellBinding } from '@shared/workspace/pane-binding-types.ts'
import type { ScriptTreeAction } from '@/model/explorer/script-tree-actions.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface ScriptTreeOpeners {
  openScript: (scriptId: string, inNewTab: boolean) => unknown
  openShell: (binding: ShellBinding, mode: 'dedicated' | 'newTab' | 'fresh') => unknown
  openDashboard: (dashboardId: string) => unknown
}

/** Runs the action of a row in the scripts panel. Call it inside the click event, whose modifier keys decide about a new tab. */
export function useScriptTreeActions(
  openers: Partial<ScriptTreeOpeners> = {},
): (action: ScriptTreeAction) => unknown {
  const store = useVelmora()
  const { openScript, openShell, openDashboard }: ScriptTreeOpeners = {
    openScript: (scriptId, inNewTab) =>
      inNewTab ? store.openScriptInNewTab(scriptId) : store.openScriptInDedicatedTab(scriptId),
    openShell: (binding, mode) =>
      ({
        dedicated: store.openShellInDedicatedTab,
        newTab: store.openShellInNewTab,
        fresh: store.openShellInNewDedicatedTab,
      })[mode](binding),
    openDashboard: store.openDashboard,
    ...openers,
  }
  return action => {
    switch (action.type) {
      case 'openScript':
        return openScript(action.scriptId, false)
      case 'openScriptInNewTab':
        return openScript(action.scriptId, true)
      case 'addScriptToDashboard':
        return store.addScriptToActiveDashboard(action.scriptId)
      case 'togglePinnedScript':
        return store.togglePinnedScript(action.scriptId)
      case 'editProjectScript':
        return store.editProjectScript(action.projectId, action.scriptId)
      case 'deleteProjectScript':
        return store.deleteProjectScript(action.projectId, action.scriptId)
      case 'openShell':
        return openShell(action.binding, 'dedicated')
      case 'openShellInNewTab':
        return openShell(action.binding, 'newTab')
      case 'openFreshShell':
        return openShell(action.binding, 'fresh')
      case 'renameShell':
        return store.promptRenameShell(action.binding)
      case 'togglePinnedShell':
        return store.togglePinnedShell(action.shellId)
      case 'forgetShell':
        return store.forgetShell(action.shellId)
      case 'togglePinnedGroup':
        return store.togglePinnedGroup(action.groupId)
      case 'openDashboard':
        return openDashboard(action.dashboardId)
      case 'deleteDashboard':
        return store.promptDeleteSavedDashboard(action.dashboardId)
      default:
        // The compiler reports actions that aren't handled.
        return action satisfies never
    }
  }
}

/*
 * Translates an action of the scripts tree into one call to the store, chosen by the action's
 * type. The result of the call is returned untouched, so the caller can wait for it and must
 * handle its failure, because nothing is caught here. Menus, clicks and row verbs can share this
 * one mapping.
 */
import type { ScriptTreeAction } from '@/model/explorer/script-tree-actions.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Runs the action of a row in the scripts panel. Call it inside the click event, whose modifier keys decide about a new tab. */
export function useScriptTreeActions(): (action: ScriptTreeAction) => unknown {
  const store = useVelmora()
  // The store is fetched once, when the composable is set up, and the returned function can then
  // be used in event handlers.
  return action => {
    switch (action.type) {
      case 'openScript':
        return store.openScriptInDedicatedTab(action.scriptId)
      case 'openScriptInNewTab':
        return store.openScriptInNewTab(action.scriptId)
      case 'addScriptToDashboard':
        return store.addScriptToActiveDashboard(action.scriptId)
      case 'togglePinnedScript':
        return store.togglePinnedScript(action.scriptId)
      case 'editProjectScript':
        return store.editProjectScript(action.projectId, action.scriptId)
      case 'deleteProjectScript':
        return store.deleteProjectScript(action.projectId, action.scriptId)
      case 'openShell':
        return store.openShellInDedicatedTab(action.binding)
      case 'openShellInNewTab':
        return store.openShellInNewTab(action.binding)
      case 'openFreshShell':
        return store.openShellInNewDedicatedTab(action.binding)
      case 'renameShell':
        return store.promptRenameShell(action.binding)
      case 'togglePinnedShell':
        return store.togglePinnedShell(action.shellId)
      case 'forgetShell':
        return store.forgetShell(action.shellId)
      case 'togglePinnedGroup':
        return store.togglePinnedGroup(action.groupId)
      case 'openDashboard':
        return store.openDashboard(action.dashboardId)
      case 'deleteDashboard':
        return store.promptDeleteSavedDashboard(action.dashboardId)
      // If an unknown type got here at run time, the action itself would be returned and nothing
      // would be done.
      default:
        // The compiler reports actions that aren't handled.
        return action satisfies never
    }
  }
}

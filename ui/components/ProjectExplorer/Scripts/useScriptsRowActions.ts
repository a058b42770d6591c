/*
 * Connects the rows of the scripts panel to what a click, an action or the context menu does.
 * Clicks on leaves and tree actions run inside `attempt`, which receives a function and so also
 * covers errors thrown at the start. Script rows combine two sources: the runs of the script
 * decide where a click leads and add a first menu group, and the shared tree menu gives the rest.
 */
import type { DropdownMenuItem } from '@nuxt/ui'
import { useMenuItems } from '@/components/Common/Keyboard/useMenuItems.ts'
import { type ScriptTreeAction, scriptTreeMenu } from '@/model/explorer/script-tree-actions.ts'
import type { ExplorerItem } from '@/model/explorer/scripts-tree.ts'
import { canManageScripts } from '@/store/mobile/remote-permissions.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useProjectMenu } from '../useProjectMenu.ts'
import { useScriptRuns } from './useScriptRuns.ts'
import { useScriptTreeActions } from './useScriptTreeActions.ts'
import { attempt } from '@/store/app/attempt.ts'

export interface ScriptsRowActions {
  activate: (node: ExplorerItem) => void
  run: (action: ScriptTreeAction) => void
  menuOf: (node: ExplorerItem) => DropdownMenuItem[][]
}

export function useScriptsRowActions(): ScriptsRowActions {
  const store = useVelmora()
  const projectMenu = useProjectMenu()
  const runs = useScriptRuns()
  const toMenuItems = useMenuItems()
  const runAction = useScriptTreeActions()

  // Returns the result of the action so that `attempt` can wait for it. Kinds without a case, such
  // as projects, do nothing here.
  function activateLeaf(node: ExplorerItem): unknown {
    switch (node.kind) {
      case 'script': {
        // A script that has no state in the current worktree but has one in another opens there.
        // Otherwise the click would open a new, idle pane here.
        const env = runs.lastRunElsewhere(node.id)
        if (env) return runs.showIn(node.id, env)
        return runAction({ type: 'openScript', scriptId: node.id })
      }
      case 'terminal':
        return runAction({ type: 'openShell', binding: node.binding })
      case 'dashboard':
        return runAction({ type: 'openDashboard', dashboardId: node.id })
      case 'list-toggle':
        return store.toggleExplorerList(node.listId)
      case 'add-script':
        return store.createProjectScript(node.projectId)
      default:
        return undefined
    }
  }
  return {
    activate: node => void attempt(store.state, () => activateLeaf(node)),
    run: action => void attempt(store.state, () => runAction(action)),
    menuOf(node) {
      if (node.kind === 'project') return projectMenu(node.project)
      const menu = scriptTreeMenu(node, { canManageScripts: canManageScripts(store.state.settings) })
      const own = toMenuItems(menu, runAction)
      // The run entries form one group ahead of the tree's own groups. Other rows have no runs.
      return node.kind === 'script' ? [runs.menuOf(node.id, node.projectId), ...own] : own
    },
  }
}

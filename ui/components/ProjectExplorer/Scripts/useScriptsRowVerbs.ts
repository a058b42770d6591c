/*
 * Builds the verbs that a row of the scripts panel supports, computed anew for each node. Projects
 * get their own set with reordering and removal, and other rows derive theirs from the same menu
 * that their context menu uses, so permissions apply to both.
 */
import { type ExplorerRowVerbs, projectRowVerbs, verbsOfMenu } from '@/model/explorer/row-verbs.ts'
import { scriptTreeMenu } from '@/model/explorer/script-tree-actions.ts'
import { type ExplorerItem, scriptTreeShellBinding } from '@/model/explorer/scripts-tree.ts'
import { canManageScripts } from '@/store/mobile/remote-permissions.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useScriptTreeActions } from './useScriptTreeActions.ts'

export function useScriptsRowVerbs(): (node: ExplorerItem) => ExplorerRowVerbs {
  const store = useVelmora()
  const runAction = useScriptTreeActions()
  return node => {
    // A missing project gets no verbs at all, not even removal.
    if (node.kind === 'project' && node.missing) return {}
    const shell = scriptTreeShellBinding(node)
    // Does nothing if the node has no shell binding.
    const openTerminal = () => shell && store.openShellInNewDedicatedTab(shell)
    if (node.kind === 'project')
      return projectRowVerbs(node.id, {
        projectIds: store.explorerItems.value.flatMap(({ kind, id }) => (kind === 'project' ? [id] : [])),
        reorder: store.reorderProjects,
        openTerminal,
        remove: () => store.removeProject(node.id),
      })
    const menu = scriptTreeMenu(node, { canManageScripts: canManageScripts(store.state.settings) })
    // The menu's verbs are spread last, so they would replace an `openTerminal` of the same name.
    return { ...(shell && { openTerminal }), ...verbsOfMenu(menu, runAction) }
  }
}

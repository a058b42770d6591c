import { type ExplorerRowVerbs, projectRowVerbs } from '@/model/explorer/row-verbs.ts'
import { type ExplorerItem, scriptTreeShellBinding } from '@/model/explorer/scripts-tree.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** What the keys of the explorer do with a row of the scripts panel. */
export function useScriptsRowVerbs(): (node: ExplorerItem) => ExplorerRowVerbs {
  const store = useVelmora()
  return node => {
    const shell = scriptTreeShellBinding(node)
    const openTerminal = () => shell && store.openShellInNewDedicatedTab(shell)
    switch (node.kind) {
      case 'project':
        if (node.missing) return {}
        return projectRowVerbs(node.id, {
          projectIds: store.explorerItems.value.flatMap(({ kind, id }) => (kind === 'project' ? [id] : [])),
          reorder: store.reorderProjects,
          openTerminal,
          remove: () => store.removeProject(node.id),
        })
      case 'group':
        return { openTerminal, togglePinned: () => store.togglePinnedGroup(node.id) }
      case 'script':
        return {
          openInNewTab: () => store.openScriptInNewTab(node.id),
          togglePinned: () => store.togglePinnedScript(node.id),
        }
      case 'terminal':
        return {
          openInNewTab: () => store.openShellInNewTab(node.binding),
          openTerminal,
          rename: () => store.promptRenameShell(node.binding),
          togglePinned: () => store.togglePinnedShell(node.id),
        }
      default:
        return {}
    }
  }
}

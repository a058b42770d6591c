import type { Project } from '@shared/contract/workspace.ts'
import type { ExplorerRowVerb } from '@/commands/shortcuts/registries.ts'
import { type ScriptsRow, scriptsRowShell } from '@/model/explorer/scripts-tree.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { useVelmora } from '@/store/useVelmora.ts'

type Verbs = Partial<Record<ExplorerRowVerb, () => unknown>>

/** What the keys of the explorer do with a row; answers whether there was anything to do. */
export function useScriptsRowVerbs(): (row: ScriptsRow, verb: ExplorerRowVerb) => boolean {
  const store = useVelmora()

  function ofProject(project: Project): Verbs {
    const projects = store.scriptsRows.value.flatMap(row => (row.kind === 'project' ? [row.id] : []))
    const at = projects.indexOf(project.id)
    const move = (to: number, side: 'before' | 'after') =>
      projects[to] ? () => store.reorderProjects(project.id, projects[to]!, side) : undefined
    return {
      moveProjectUp: move(at - 1, 'before'),
      moveProjectDown: move(at + 1, 'after'),
      delete: () => store.removeProject(project.id),
    }
  }
  function verbsOf(row: ScriptsRow): Verbs {
    const shell = scriptsRowShell(row)
    const openTerminal = shell ? () => store.openShellInNewDedicatedTab(shell) : undefined
    switch (row.kind) {
      case 'project':
        return row.missing ? {} : { openTerminal, ...ofProject(row.project) }
      case 'group':
        return { openTerminal, togglePinned: () => store.togglePinnedGroup(row.id) }
      case 'script':
        return {
          openInNewTab: () => store.openScriptInNewTab(row.scriptId),
          togglePinned: () => store.togglePinnedScript(row.id),
        }
      case 'terminal':
        return {
          openInNewTab: () => store.openShellInNewTab(row.binding),
          openTerminal,
          rename: () => store.promptRenameShell(row.binding),
          togglePinned: () => store.togglePinnedShell(row.id),
        }
      default:
        return {}
    }
  }
  return (row, verb) => {
    const act = verbsOf(row)[verb]
    if (!act) return false
    Promise.resolve(act()).catch((error: unknown) => (store.state.error = toErrorMessage(error)))
    return true
  }
}

import type { Project, WorkspaceTab } from '../contract/workspace.ts'
import { isPathInside } from '../paths.ts'
import { listLayoutPanes, listVisibleLayoutPanes } from './layout-tree.ts'
import type { LayoutLeaf, LayoutNode } from './layout-types.ts'
import type { PaneBinding } from './pane-binding-types.ts'
import { isGitFolderBinding, isTerminalBinding } from './pane-bindings.ts'

export function nextWorkspaceName(tabs: WorkspaceTab[], excludeTabId: string | null): string {
  const taken = new Set(tabs.filter(({ id }) => id !== excludeTabId).map(({ name }) => name))
  let name = 'Workspace'
  for (let number = 2; taken.has(name); number++) name = `Workspace ${number}`
  return name
}

/** The folder of a pane; undefined for kinds without one. */
function findFolder(binding: PaneBinding | null, projects: Project[]): string | undefined {
  switch (binding?.kind) {
    case 'script': {
      const scripts = projects.flatMap(({ scriptGroups }) => scriptGroups.flatMap(group => group.scripts))
      return scripts.find(({ id }) => id === binding.scriptId)?.cwd
    }
    case 'shell':
    case 'customScript':
    case 'ai':
    case 'gitCommit':
    case 'gitCommitDiff':
    case 'gitCommitGraph':
    case 'pullRequest':
    case 'pullRequestDiff':
      return binding.cwd
    case 'gitWorktree':
      return binding.worktreePath
    default:
      return undefined
  }
}

/** The folder of the first pane that runs something. */
export function findWorkingFolder(root: LayoutNode | null, projects: Project[]): string | undefined {
  const kinds = ['script', 'shell', 'customScript', 'ai']
  const first = listLayoutPanes(root).find(({ binding }) => binding && kinds.includes(binding.kind))
  return findFolder(first?.binding ?? null, projects)
}

/** The folder that most panes have, or the first of several. Panes whose folder is missing don't count. */
export function findTabFolder(
  root: LayoutNode | null,
  projects: Project[],
  isGone: (binding: PaneBinding | null) => boolean = () => false,
): string {
  const counts = new Map<string, number>()
  for (const { binding } of listLayoutPanes(root)) {
    const folder = isGone(binding) ? undefined : findFolder(binding, projects)
    if (folder) counts.set(folder, (counts.get(folder) ?? 0) + 1)
  }
  const most = Math.max(...counts.values())
  return [...counts].find(([, count]) => count === most)?.[0] ?? projects[0]?.path ?? ''
}

type GitRequest = {
  tabs: WorkspaceTab[]
  activeTabId: string | null
  focusedPaneByTab: Record<string, string | null>
  binding: PaneBinding
  reuseMode: string
  /** Whether the person is in the middle of something in the pane, such as a commit message. */
  isInHand: (shown: PaneBinding) => boolean
}

/** An open pane of the same kind that can show `binding` instead. */
export function findReusableGitPane(
  { tabs, activeTabId, focusedPaneByTab, binding, reuseMode, isInHand }: GitRequest,
  projects: Project[],
): { tabId: string; paneId: string } | null {
  if (!isGitFolderBinding(binding) || reuseMode === 'never') return null
  const { kind, cwd, projectId } = binding
  const projectOf = (folder: string) =>
    projects
      .filter(({ path }) => isPathInside(folder, path))
      .toSorted((a, b) => b.path.length - a.path.length)[0]?.id
  const project = projectOf(cwd)

  function fits({ binding: shown }: LayoutLeaf): boolean {
    if (!isGitFolderBinding(shown) || shown.kind !== kind) return false
    if (shown.cwd !== cwd && isInHand(shown)) return false
    if (reuseMode === 'focusedThenFirst' || shown.projectId === projectId) return true
    return project ? projectOf(shown.cwd) === project : shown.cwd === cwd
  }
  for (const tab of tabs.toSorted((a, b) => Number(b.id === activeTabId) - Number(a.id === activeTabId))) {
    const focused = listVisibleLayoutPanes(tab.root).find(({ id }) => id === focusedPaneByTab[tab.id])
    const found = focused && fits(focused) ? focused : listLayoutPanes(tab.root).find(fits)
    if (found) return { tabId: tab.id, paneId: found.id }
  }
  return null
}

/** The folder in which a new command beside a pane would probably run. */
export function findPaneFolder(binding: PaneBinding | null, projects: Project[]): string {
  return (isTerminalBinding(binding) ? findFolder(binding, projects) : projects[0]?.path) ?? ''
}

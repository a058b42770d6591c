import type { Project } from '@shared/contract/workspace.ts'
import { isPathInside } from '@shared/paths.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'

export function findScriptOwner(projects: readonly Project[], scriptId: string): Project | null {
  const owns = ({ scriptGroups }: Project) =>
    scriptGroups.some(({ scripts }) => scripts.some(({ id }) => id === scriptId))
  return projects.find(owns) ?? null
}

/** Returns the project that contains a folder. If there are several, it is the innermost. */
export function findFolderProject(
  projects: readonly Project[],
  folder: string | null | undefined,
): Project | null {
  const around = projects.filter(({ path }) => folder && isPathInside(folder, path))
  return around.toSorted((a, b) => b.path.length - a.path.length)[0] ?? null
}

/** Returns the project of a pane. It is found by its id, or else by the pane's folder. */
export function findBindingProject(projects: readonly Project[], binding: PaneBinding): Project | null {
  if (binding.kind === 'script') return findScriptOwner(projects, binding.scriptId)
  const named = 'projectId' in binding && projects.find(({ id }) => id === binding.projectId)
  if (named) return named
  return (
    findFolderProject(projects, 'projectRootPath' in binding ? binding.projectRootPath : null) ??
    findFolderProject(projects, 'cwd' in binding ? binding.cwd : null)
  )
}

/** Returns the project that most panes of a layout belong to. If two have the same number, it is the first. */
export function findLayoutProject(projects: readonly Project[], root: LayoutNode | null): Project | null {
  const counts = new Map<Project, number>()
  for (const { binding } of listLayoutPanes(root)) {
    const project = binding && findBindingProject(projects, binding)
    if (project) counts.set(project, (counts.get(project) ?? 0) + 1)
  }
  const most = Math.max(...counts.values())
  return [...counts].find(([, count]) => count === most)?.[0] ?? null
}

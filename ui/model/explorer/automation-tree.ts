/*
 * Builds the rows of the automations tree in one of two shapes. With project rows, each project is
 * an expanded caption above its automations. Without them, the automations stand at the top level,
 * and a row for adding one follows those of each project. childrenOf supplies the automations for
 * both shapes.
 */
import type { Automation } from '@shared/automations/records.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { type ExplorerTreeNode, folderMissingNode, PROJECT_CAPTION } from './tree-nodes.ts'

interface AutomationNodeBase extends ExplorerTreeNode {
  project: Project
  projectId: string
  children?: readonly AutomationTreeItem[]
}
export type AutomationTreeItem =
  | (AutomationNodeBase & { kind: 'automation'; automation: Automation })
  | (AutomationNodeBase & { kind: 'add' | 'folder-missing' | 'project' })

export function buildAutomationNodes(
  projects: readonly Project[],
  automations: readonly Automation[],
  { hasProjectRows, isMissing }: { hasProjectRows: boolean; isMissing: (projectId: string) => boolean },
): readonly AutomationTreeItem[] {
  function childrenOf(project: Project): AutomationTreeItem[] {
    const { id: projectId } = project
    // The folder-missing row replaces the project's automations. Without project rows the folder
    // isn't checked, and the automations are listed regardless.
    if (hasProjectRows && isMissing(projectId)) return [{ ...folderMissingNode(projectId), project }]
    return automations
      .filter(automation => automation.projectId === projectId)
      .map(automation => {
        const { id, name: label } = automation
        return { id, kind: 'automation', label, project, projectId, automation }
      })
  }
  // Project rows have a button for new automations. Without them, there is an extra row.
  if (!hasProjectRows)
    return projects.flatMap(project => {
      const children = childrenOf(project)
      const { id: projectId } = project
      const add = {
        id: `${projectId}:add`,
        kind: 'add' as const,
        label: 'New automation',
        project,
        projectId,
      }
      // A project without automations gets no add row either, so the whole result can be empty.
      return children.length ? [...children, add] : []
    })
  return projects.map(project => ({
    id: project.id,
    kind: 'project',
    label: project.name,
    project,
    projectId: project.id,
    defaultExpanded: true,
    ui: PROJECT_CAPTION,
    children: childrenOf(project),
  }))
}

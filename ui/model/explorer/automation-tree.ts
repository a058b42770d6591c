import type { Automation } from '@shared/automations/records.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { type ExplorerTreeNode, PROJECT_CAPTION } from './tree-nodes.ts'

interface AutomationNodeBase extends ExplorerTreeNode {
  project: Project
  projectId: string
  children?: readonly AutomationTreeNode[]
}
export type AutomationTreeNode =
  | (AutomationNodeBase & { kind: 'automation'; automation: Automation })
  | (AutomationNodeBase & { kind: 'add' | 'project' })

/** Every project with its automations, by name. */
export function buildAutomationNodes(
  projects: readonly Project[],
  automations: readonly Automation[],
  hasProjectRows: boolean,
): readonly AutomationTreeNode[] {
  const childrenOf = (project: Project): AutomationTreeNode[] => [
    ...automations
      .filter(({ projectId }) => projectId === project.id)
      .toSorted((a, b) => a.name.localeCompare(b.name))
      .map(automation => {
        const { id, name: label } = automation
        return { id, kind: 'automation' as const, label, project, projectId: project.id, automation }
      }),
    {
      id: `${project.id}:new-automation`,
      kind: 'add',
      label: 'New automation',
      project,
      projectId: project.id,
    },
  ]
  if (!hasProjectRows) return projects.flatMap(childrenOf)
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

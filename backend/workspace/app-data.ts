import type { AppData, Project } from '@shared/contract/workspace.ts'
import { currentNodeType } from '@shared/automations/normalize.ts'
import type { Automation } from '@shared/automations/records.ts'
import type { Documents } from '../storage/documents.ts'

interface StoredProject extends Project {
  /** Rises from one project to the next that was added. */
  order: number
}
const byOrder = (documents: Documents) =>
  documents.list<StoredProject>('project').toSorted((a, b) => a.order - b.order)

/** The projects in the order in which they were added. */
export function listProjects(documents: Documents): Project[] {
  return byOrder(documents).map(({ order: _order, ...project }) => project)
}
export function findProject(documents: Documents, id: string): Project {
  const project = listProjects(documents).find(known => known.id === id)
  if (!project) throw new Error('This project is no longer known.')
  return project
}
export function putProject(documents: Documents, project: Project): void {
  const known = byOrder(documents)
  const order = known.find(({ id }) => id === project.id)?.order ?? (known.at(-1)?.order ?? 0) + 1
  documents.put('project', project.id, { ...project, order })
}

/** The records of `AppData` that are kept whole, each under its own name. */
type StoredParts = Omit<AppData, 'projects'>
const EMPTY: StoredParts = {
  dashboards: [],
  automations: [],
  libraryItems: [],
  templates: [],
  defaultTemplateId: null,
  projectTemplateDefaults: {},
}
export function readPart<K extends keyof StoredParts>(documents: Documents, part: K): StoredParts[K] {
  return documents.get<StoredParts[K]>('app-data', part) ?? EMPTY[part]
}
export function putPart<K extends keyof StoredParts>(
  documents: Documents,
  part: K,
  value: StoredParts[K],
): void {
  documents.put('app-data', part, value)
}

/**
 * An automation as it is at this moment. One whose project is gone rests with the first, until somebody switches it on
 * there or its own project is back. Steps that only another version knows are named.
 */
function toShown(automation: Automation, projects: readonly Project[]): Automation {
  const { enabled, graph, projectId } = automation
  const hasProject = projects.some(({ id }) => id === projectId)
  const types = [...(graph.unavailableNodeTypes ?? []), ...graph.nodes.map(({ type }) => type)]
  const unavailable = new Set(types.filter(type => !currentNodeType(type)))
  return {
    ...automation,
    projectId: hasProject ? projectId : (projects[0]?.id ?? projectId),
    enabled: enabled && hasProject,
    graph: { ...graph, unavailableNodeTypes: unavailable.size ? [...unavailable] : undefined },
  }
}

/** What most of the page reads, as it is at this moment. */
export function readAppData(documents: Documents): AppData {
  const projects = listProjects(documents)
  return {
    projects,
    dashboards: readPart(documents, 'dashboards'),
    automations: readPart(documents, 'automations').map(automation => toShown(automation, projects)),
    libraryItems: readPart(documents, 'libraryItems'),
    templates: readPart(documents, 'templates'),
    defaultTemplateId: readPart(documents, 'defaultTemplateId'),
    projectTemplateDefaults: readPart(documents, 'projectTemplateDefaults'),
  }
}

import type { AppData, Project, SavedDashboard } from '@shared/contract/workspace.ts'
import type { Documents } from '../storage/documents.ts'

interface StoredProject extends Project {
  addedAt: number
}

/** The projects in the order in which they were added. */
export function listProjects(documents: Documents): Project[] {
  return documents
    .list<StoredProject>('project')
    .toSorted((a, b) => a.addedAt - b.addedAt)
    .map(({ addedAt: _addedAt, ...project }) => project)
}
export function findProject(documents: Documents, id: string): Project {
  const project = documents.get<StoredProject>('project', id)
  if (!project) throw new Error('This project is no longer known.')
  return project
}
export function putProject(documents: Documents, project: Project): void {
  const addedAt = documents.get<StoredProject>('project', project.id)?.addedAt ?? Date.now()
  documents.put('project', project.id, { ...project, addedAt })
}

/** What most of the page reads, as it is at this moment. */
export function readAppData(documents: Documents): AppData {
  const stored = <K extends keyof AppData>(key: K, empty: AppData[K]) =>
    documents.get<AppData[K]>('app-data', key) ?? empty
  return {
    projects: listProjects(documents),
    dashboards: stored('dashboards', []),
    automations: stored('automations', []),
    libraryItems: stored('libraryItems', []),
    templates: stored('templates', []),
    defaultTemplateId: stored('defaultTemplateId', null),
    projectTemplateDefaults: stored('projectTemplateDefaults', {}),
  }
}
export function writeDashboards(documents: Documents, dashboards: SavedDashboard[]): void {
  documents.put('app-data', 'dashboards', dashboards)
}

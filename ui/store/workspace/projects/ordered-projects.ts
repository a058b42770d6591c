import type { Project } from '@shared/contract/workspace.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { mergeOrder } from '@/model/app/lists.ts'

export function orderedProjects({ state }: { state: AppState }): Project[] {
  const projects = new Map(state.data.projects.map(project => [project.id, project]))
  return mergeOrder(state.explorer.projectOrder, [...projects.keys()]).map(id => projects.get(id)!)
}

/*
 * Handles the commands that save and delete the scripts which a person adds to a project. Both go
 * through `change`, which rebuilds the project's single custom group within a transaction and
 * leaves the groups found in files as they are. The answer is the change that pages need.
 */
import { randomUUID } from 'node:crypto'
import { resolve } from 'node:path'
import type { AppDataChange, Project, ProjectScript, ScriptGroup } from '@shared/contract/workspace.ts'
import { isPathInside } from '@shared/paths.ts'
import { toRealPath } from '@system/places.ts'
import type { Backend, Handlers } from '../service.ts'
import { changeAppData, findProject, putProject } from './app-data.ts'
import { isFolder } from './is-folder.ts'

const isCustom = ({ sourceType }: { sourceType: string }) => sourceType === 'custom'

/**
 * Returns the groups with the person's own scripts. When a project's files are searched for scripts, these groups stay as they
 * are.
 */
export const customGroups = ({ scriptGroups }: Project): ScriptGroup[] => scriptGroups.filter(isCustom)

async function checkFolder(project: Project, given: string): Promise<string> {
  // An empty `given` resolves to the project's own folder, and an absolute one replaces it.
  const cwd = resolve(project.path, given)
  if (!(await isFolder(cwd))) throw new Error(`There is no folder ${cwd}.`)
  // The real path is compared, so a link within the project that leads elsewhere is refused.
  const real = toRealPath(cwd)
  if (!isPathInside(real, project.path)) throw new Error(`Choose a folder inside ${project.path}.`)
  return real
}

export function createCustomScriptHandlers(backend: Backend): Handlers {
  function change(projectId: string, edit: (scripts: ProjectScript[]) => ProjectScript[]): AppDataChange {
    const { database } = backend
    return changeAppData(database, () => {
      // The project is read again here, because it may have changed while the handler waited for
      // the folder check.
      const project = findProject(database.documents, projectId)
      const scripts = edit(customGroups(project).flatMap(group => group.scripts))
      // The page finds the group by this id, so it must not change.
      const id = `custom:${projectId}`
      const group = { id, label: 'Custom scripts', path: project.path, sourceType: 'custom', scripts }
      // When the last script is deleted, the custom group goes with it.
      const found = project.scriptGroups.filter(known => !isCustom(known))
      putProject(database.documents, {
        ...project,
        scriptGroups: scripts.length ? [...found, group] : found,
      })
    })
  }
  return {
    async upsert_project_script({ projectId, script }) {
      const project = findProject(backend.database.documents, projectId)
      const { id = `custom:${randomUUID()}`, label, command } = script
      // This has to come before `change`, whose edit runs synchronously in the transaction and
      // can't wait.
      const cwd = await checkFolder(project, script.cwd ?? '')
      const saved = { id, label, command, cwd, sourceType: 'custom' }
      return change(projectId, scripts => {
        const index = scripts.findIndex(known => known.id === id)
        // An edited script keeps its place in the list, and a new one goes to the end.
        return index < 0 ? [...scripts, saved] : scripts.with(index, saved)
      })
    },
    delete_project_script: ({ projectId, scriptId }) =>
      change(projectId, scripts => scripts.filter(({ id }) => id !== scriptId)),
  }
}

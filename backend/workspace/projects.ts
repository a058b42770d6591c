import { randomUUID } from 'node:crypto'
import { basename, dirname, isAbsolute } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { AppDataChange, Project } from '@shared/contract/workspace.ts'
import type { FolderMoves } from '@shared/moved-folders.ts'
import { isPathInside } from '@shared/paths.ts'
import { rebasePath } from '@shared/project-envs.ts'
import { expandHome, isSamePlace, toRealPath } from '@system/places.ts'
import { hasMoved } from '../git/trust.ts'
import { requireBrowsable } from '../remote-control/browsing-folder.ts'
import { findMovedFolder } from '../find-moved-folder.ts'
import type { Backend, Service } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { moveStoredFolders } from '../real-places.ts'
import { TaskStore } from '../tasks/task-store.ts'
import { changeAppData, findProject, listProjects, putProject, readPart } from './app-data.ts'
import { customGroups } from './custom-scripts.ts'
import { isFolder } from './is-folder.ts'
import { acceptFolder, hasFolder, requireProjectFolder } from './project-folder.ts'
import { ProjectOrigins, type ReadOrigin } from './project-origins.ts'
import { ProjectWatch } from './project-watch.ts'
import { scanScripts } from './scripts/scan-scripts.ts'
import { proposeSetupCommands } from './setup-commands.ts'

/**
 * Kind of the records of removed projects. If a project is added again, it gets its former id and scripts, so that dashboards
 * still find it.
 */
const REMOVED = 'removed-project'

const nameOf = (path: string) => basename(path) || path

async function checkProjectFolder(given: string): Promise<string> {
  const path = expandHome(given)
  if (!isAbsolute(path)) throw new Error('Name the whole path of the folder, from the root on.')
  if (!(await isFolder(path))) throw new Error(`There is no folder ${path}.`)
  return toRealPath(path)
}

export function createProjectService(
  backend: Backend,
  {
    onFolderChosen,
    onMoved,
    readOrigin,
  }: {
    onFolderChosen: (projectId: string) => void
    /**
     * Called after the stored paths of moved folders were replaced. Resolves when git's records of the worktrees have the new
     * paths, too.
     */
    onMoved: (moves: FolderMoves) => Promise<void>
    readOrigin: ReadOrigin
  },
): Service {
  const documents = () => backend.database.documents
  const tasks = new TaskStore(() => backend.database)
  const origins = new ProjectOrigins(documents, readOrigin)
  /** Projects are searched for scripts one after the other, because all of them may have changed before the start. */
  let scanned = Promise.resolve()
  const watch = new ProjectWatch({
    projects: () => listProjects(documents()),
    async hasFolder(project) {
      const isThere = await hasFolder(documents(), project)
      // Errors are ignored: the repository is asked again after the next start.
      if (isThere) void offerFormer(project).catch(() => {})
      return isThere
    },
    onMissing: ids => backend.emit('projects:folders', ids),
    onScriptsChanged: projectId => (scanned = scanned.then(() => rescan(projectId))),
  })
  backend.onFocusChange(focused => watch.setActive(focused))
  watch.setActive(backend.focused)

  const tellProblem = (message: string) => backend.emit('scan:problem', { message })
  async function scan(projectId: string, onProblem?: (message: string) => void): Promise<AppDataChange> {
    const { path, scriptGroups: known } = findProject(documents(), projectId)
    await requireProjectFolder(documents(), path)
    const found = await scanScripts(path, projectId, known, onProblem)
    const changed = changeAppData(backend.database, () => {
      // Reads the project again, because it may have been changed or removed during the search.
      const project = findProject(documents(), projectId)
      const scriptGroups = [...found, ...customGroups(project)]
      if (project.path !== path || isDeepStrictEqual(project.scriptGroups, scriptGroups)) return
      putProject(documents(), { ...project, scriptGroups })
    })
    if (changed.projects.length) watch.follow()
    return changed
  }
  async function rescan(projectId: string): Promise<void> {
    const { autoRescanProjectScripts, projectAutoRescanOverrides } = readSettings(documents())
    if ((projectAutoRescanOverrides?.[projectId] ?? autoRescanProjectScripts) === false) return
    // Errors are ignored: if the folder is missing, `ProjectWatch` reports that.
    const changed = await scan(projectId).catch(() => null)
    for (const project of changed?.projects ?? []) backend.emit('scan:completed', { project })
  }

  /**
   * Finds the project that a new folder was before: one whose folder is missing since its repository was moved here, or a removed
   * one. Without this, the person's tasks and scripts would stay with a project that has no folder any more.
   */
  async function findFormer(path: string): Promise<Project | undefined> {
    const hasMovedHere = (project: Project) => hasMoved(project.path, path)
    for (const project of listProjects(documents()).filter(hasMovedHere))
      if (!(await hasFolder(documents(), project))) return project
    return documents().get<Project>(REMOVED, path) ?? documents().list<Project>(REMOVED).find(hasMovedHere)
  }
  /**
   * Offers the tasks and scripts of a removed or missing project to a new one from the same repository, which was cloned anew or
   * copied. The person decides, because they may want both.
   */
  async function offerFormer(project: Project): Promise<void> {
    if (!(await origins.note(project)) || !isUnused(project)) return
    const isFormer = (other: Project) =>
      other.id !== project.id && origins.isSame(other, project) && !isUnused(other)
    let former = documents().list<Project>(REMOVED).find(isFormer)
    for (const other of listProjects(documents()).filter(isFormer))
      if (!(await hasFolder(documents(), other))) former = other
    if (former) backend.emit('projects:former-found', { former, path: project.path })
  }
  /** Returns the new folders of a project, of all that has moved with it, and of other projects there, some of which may have stayed. */
  async function listMoves({ id, path: from }: Project, to: string): Promise<FolderMoves> {
    if (from === to) return {}
    const whole = findMovedFolder(from, to)
    const moves: FolderMoves = { [whole.from]: whole.to, [from]: to }
    for (const { id: other, path } of listProjects(documents()))
      if (other !== id && isPathInside(path, whole.from)) {
        const moved = rebasePath(path, whole.from, whole.to)
        moves[path] = !(await isFolder(path)) && (await isFolder(moved)) ? moved : path
      }
    return moves
  }
  /** Whether a project holds nothing of the person's, so that another one can take its folder. */
  const isUnused = (project: Project) =>
    !customGroups(project).length &&
    !tasks.listTasks(project.id).length &&
    !readPart(documents(), 'automations').some(({ projectId }) => projectId === project.id)
  /** Changes a project's folder, and replaces the old path in all stored records. */
  async function relocate(before: Project, path: string): Promise<AppDataChange> {
    const { id } = before
    const found = await scanScripts(path, id, [], tellProblem)
    const moves = await listMoves(before, path)
    const changed = changeAppData(backend.database, () => {
      const other = listProjects(documents()).find(known => known.id !== id && isSamePlace(known.path, path))
      if (other && !isUnused(other))
        throw new Error(
          `This folder is already the project ${other.name}, with tasks, scripts or automations.`,
        )
      if (other) documents().delete('project', other.id)
      // The project was removed while its folder was at the old path.
      if (!documents().get('project', id)) putProject(documents(), before)
      documents().delete(REMOVED, before.path)
      if (moves[before.path]) moveStoredFolders(backend.database, backend.folder, moves)
      const project = findProject(documents(), id)
      const scriptGroups = [...found, ...customGroups(project)]
      putProject(documents(), { ...project, path, name: nameOf(path), scriptGroups })
      acceptFolder(documents(), id)
      origins.forget(id)
    })
    watch.follow()
    onFolderChosen(id)
    if (!moves[before.path]) return changed
    await onMoved(moves)
    return { ...changed, moves }
  }

  return {
    handlers: {
      async add_project({ path: given }, from) {
        const path = await checkProjectFolder(given)
        // Checks the path that is stored. Devices may use that folder from now on, and the given path could lead elsewhere by now.
        if (from?.device) requireBrowsable(documents(), path)
        const isKnown = listProjects(documents()).some(project => isSamePlace(project.path, path))
        const former = isKnown ? undefined : await findFormer(path)
        if (former && former.path !== path) return relocate(former, path)
        const changed = changeAppData(backend.database, () => {
          if (listProjects(documents()).some(project => isSamePlace(project.path, path))) return
          putProject(documents(), former ?? { id: randomUUID(), name: nameOf(path), path, scriptGroups: [] })
          documents().delete(REMOVED, path)
          if (!former) return
          acceptFolder(documents(), former.id)
          origins.forget(former.id)
        })
        watch.follow()
        const added = listProjects(documents()).find(project => isSamePlace(project.path, path))
        if (added) onFolderChosen(added.id)
        return changed
      },
      scan_project: ({ projectId }) => scan(projectId, tellProblem),
      remove_project({ projectId }) {
        const changed = changeAppData(backend.database, () => {
          const project = listProjects(documents()).find(({ id }) => id === projectId)
          if (project) documents().put(REMOVED, project.path, project)
          documents().delete('project', projectId)
        })
        watch.follow()
        return changed
      },
      async relocate_project({ projectId, path }) {
        const removed = documents()
          .list<Project>(REMOVED)
          .find(({ id }) => id === projectId)
        return await relocate(removed ?? findProject(documents(), projectId), await checkProjectFolder(path))
      },
      check_project_folders: () => watch.check(),
      async get_nearest_existing_folder({ projectId }) {
        let folder = findProject(documents(), projectId).path
        while (!(await isFolder(folder))) {
          if (dirname(folder) === folder) return null
          folder = dirname(folder)
        }
        return folder
      },
      analyze_project_setup: ({ projectId }) => proposeSetupCommands(findProject(documents(), projectId)),
    },
    close: () => watch.close(),
  }
}

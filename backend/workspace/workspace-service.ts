import { randomUUID } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { basename, dirname, isAbsolute } from 'node:path'
import type { AppData, Project, ScriptGroup } from '@shared/contract/workspace.ts'
import { readSettings } from '../settings/settings-service.ts'
import type { Backend, Service } from '../service.ts'
import { findProject, listProjects, putProject, readAppData, writeDashboards } from './app-data.ts'
import { ProjectWatch } from './project-watch.ts'
import { scanScripts } from './scripts/scan-scripts.ts'
import { proposeSetupCommands } from './setup-commands.ts'

const isFolder = (path: string) =>
  stat(path).then(
    found => found.isDirectory(),
    () => false,
  )

/** Projects and what is stored about them. */
export function createWorkspaceService(backend: Backend): Service {
  const documents = () => backend.database.documents
  const appData = () => readAppData(documents())
  const watch = new ProjectWatch(
    () => listProjects(documents()),
    ids => backend.emit('projects:folders', ids),
    projectId => void rescan(projectId),
  )
  backend.onFocusChange(focused => watch.setActive(focused))
  watch.setActive(backend.focused)
  const follow = () => watch.follow(listProjects(documents()))
  setImmediate(follow)

  async function scan(projectId: string): Promise<Project> {
    const { path } = findProject(documents(), projectId)
    const found = await scanScripts(path, projectId)
    // The project may have changed, or gone, while its folder was read.
    return backend.database.transaction(() => {
      const project = findProject(documents(), projectId)
      const own = project.scriptGroups.filter(({ sourceType }) => sourceType === 'custom')
      const scanned = { ...project, scriptGroups: [...found, ...own] }
      putProject(documents(), scanned)
      follow()
      return scanned
    })
  }
  async function rescan(projectId: string): Promise<void> {
    const { autoRescanProjectScripts: all, projectAutoRescanOverrides: own } = readSettings(documents())
    if (((own as Record<string, boolean> | undefined)?.[projectId] ?? all) === false) return
    try {
      backend.emit('scan:completed', { project: await scan(projectId) })
    } catch {
      // Its folder is gone for the moment, which the folder check reports.
    }
  }

  function editCustomScripts(projectId: string, edit: (group: ScriptGroup) => void): AppData {
    return backend.database.transaction(() => {
      const project = findProject(documents(), projectId)
      const groups = structuredClone(project.scriptGroups)
      let group = groups.find(({ sourceType }) => sourceType === 'custom')
      if (!group) {
        group = {
          id: `${projectId}:custom`,
          label: 'Custom scripts',
          path: project.path,
          sourceType: 'custom',
          scripts: [],
        }
        groups.push(group)
      }
      edit(group)
      putProject(documents(), {
        ...project,
        scriptGroups: groups.filter(({ scripts }) => scripts.length > 0),
      })
      return appData()
    })
  }

  return {
    handlers: {
      async add_project({ path }) {
        if (!isAbsolute(path)) throw new Error('Name the whole path of the folder, from the root on.')
        if (!(await isFolder(path))) throw new Error(`There is no folder ${path}.`)
        if (!listProjects(documents()).some(project => project.path === path))
          putProject(documents(), { id: randomUUID(), name: basename(path) || path, path, scriptGroups: [] })
        return appData()
      },
      async scan_project({ projectId }) {
        await scan(projectId)
        return appData()
      },
      remove_project({ projectId }) {
        documents().delete('project', projectId)
        follow()
        return appData()
      },
      async relocate_project({ projectId, path }) {
        if (!(await isFolder(path))) throw new Error(`There is no folder ${path}.`)
        const project = findProject(documents(), projectId)
        putProject(documents(), { ...project, path, name: basename(path) || path })
        await scan(projectId)
        return appData()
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

      upsert_project_script: ({ projectId, script }) =>
        editCustomScripts(projectId, group => {
          const id = script.id ?? `${group.id}:${randomUUID()}`
          const { label, command, cwd = group.path } = script
          const saved = { id, label, command, cwd, sourceType: 'custom' }
          const index = group.scripts.findIndex(known => known.id === id)
          if (index < 0) group.scripts.push(saved)
          else group.scripts[index] = saved
        }),
      delete_project_script: ({ projectId, scriptId }) =>
        editCustomScripts(projectId, group => {
          group.scripts = group.scripts.filter(({ id }) => id !== scriptId)
        }),

      save_dashboards({ dashboards }) {
        writeDashboards(documents(), dashboards)
        return appData()
      },
      list_builtin_workspace_templates: () => [],
    },
    close: () => watch.close(),
  }
}

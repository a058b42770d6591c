import type { Project, ProjectScript, ScriptGroup } from '@shared/contract/workspace.ts'
import { getRelativePath, isPathInside } from '@shared/paths.ts'
import { listProjectEnvs, LOCAL_ENV_ID } from '@shared/project-envs.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { getBindingCwd } from '@shared/workspace/pane-bindings.ts'
import { computed, toRaw } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { dominantPaneBindingKey } from '@/model/workspace/tabs/dominant-key.ts'
import { type EnvLocation, isSameEnvLocation } from '@/model/workspace/panes/pane-environments.ts'
import { computedEach } from '../../app/computed-each.ts'

export type OwnedScript = ProjectScript & { projectId: string }
/** A path inside a project or one of its worktrees, relative to that folder. */
export interface WorkspacePlace extends EnvLocation {
  relativePath: string
}

export interface ProjectResolvers {
  getScriptById: (scriptId: string) => OwnedScript | null
  getProjectById: (projectId: string | null | undefined) => Project | null
  getProjectForCwd: (path: string | null | undefined) => Project | null
  /**
   * Returns the id of the project that contains the path. It only depends on the projects' folders, so other changes of a project
   * cause no recomputation.
   */
  getProjectIdForCwd: (path: string | null | undefined) => string | null
  getProjectForBinding: (binding: PaneBinding | null) => Project | null
  getLayoutProject: (root: LayoutNode | null) => Project | null
  /** Returns the project that was chosen for a saved dashboard. Without a choice, it is the project of the panes in it. */
  getDashboardProject: (dashboardId: string | null | undefined) => Project | null
  /**
   * Finds the worktree that contains the path. Null for paths outside of all projects, and for those in a project's own folder.
   */
  resolveWorkspaceLocation: (path: string | null | undefined) => WorkspacePlace | null
}

function ownedScripts(projectId: string, groups: readonly ScriptGroup[]): Map<string, OwnedScript> {
  return new Map(
    groups.flatMap(({ scripts }) => scripts.map(script => [script.id, { ...script, projectId }] as const)),
  )
}

export function createProjectResolvers(state: AppState): ProjectResolvers {
  const projects = computed(() => new Map(state.data.projects.map(project => [project.id, project])))
  const scriptsOf = computedEach(({ id: projectId, scriptGroups }: Project) =>
    // `toRaw`, because making each of thousands of scripts reactive would be slow. Scripts are always replaced as a whole.
    ownedScripts(projectId, toRaw(scriptGroups)),
  )
  /** Scripts that the user has added. Their ids don't begin with the project's id, so they are found here. */
  const customScripts = computed(
    () =>
      new Map(
        state.data.projects.flatMap(({ id, scriptGroups }) => [
          ...ownedScripts(
            id,
            toRaw(scriptGroups).filter(group => !group.id.startsWith(`${id}:`)),
          ),
        ]),
      ),
  )
  /**
   * The folders of all projects and worktrees. The longest path comes first, so that the innermost folder is found for a file. A
   * worktree that was added as a project of its own is also listed by the repository's other projects. Its own project comes first.
   */
  const roots = computed<readonly EnvLocation[]>(before => {
    const now = state.data.projects
      .flatMap(project => listProjectEnvs(project, state.git.linkedWorktrees[project.id]))
      .map(({ id: envId, projectId, rootPath }) => ({ projectId, envId, rootPath }))
      .toSorted(
        (a, b) =>
          b.rootPath.length - a.rootPath.length ||
          Number(b.envId === LOCAL_ENV_ID) - Number(a.envId === LOCAL_ENV_ID),
      )
    const isSame =
      before?.length === now.length &&
      now.every((env, n) => isSameEnvLocation(env, before[n]!) && env.rootPath === before[n]!.rootPath)
    return isSame ? before : now
  })

  /**
   * Finds the project of a script from the beginning of the script's id, so that the scripts of other projects needn't be
   * computed.
   */
  const findScriptProject = (id: string) => projects.value.get(id.slice(0, id.indexOf(':')))
  function getScriptById(id: string): OwnedScript | null {
    const project = findScriptProject(id)
    return (project ? scriptsOf(project) : customScripts.value).get(id) ?? null
  }
  const getProjectById = (id: string | null | undefined) => (id && projects.value.get(id)) || null
  /**
   * Results of earlier lookups by path. They are kept until the folders change, because every thread looks up its project after
   * each change.
   */
  const knownPaths = computed(() => ({ roots: roots.value, found: new Map<string, string | null>() }))
  function getProjectIdForCwd(path: string | null | undefined): string | null {
    if (!path) return null
    const known = knownPaths.value
    let id = known.found.get(path)
    if (id === undefined) {
      id = known.roots.find(({ rootPath }) => isPathInside(path, rootPath))?.projectId ?? null
      known.found.set(path, id)
    }
    return id
  }
  const getProjectForCwd = (path: string | null | undefined) => getProjectById(getProjectIdForCwd(path))

  function getProjectForBinding(binding: PaneBinding | null): Project | null {
    if (binding?.kind === 'script') {
      const script = getScriptById(binding.scriptId)
      // The branch that is checked out may lack the script, although it still runs. Its id then identifies the project.
      return (script ? getProjectById(script.projectId) : findScriptProject(binding.scriptId)) ?? null
    }
    const byId = binding && 'projectId' in binding ? getProjectById(binding.projectId) : null
    if (byId || binding?.kind === 'shell') return byId
    const byRoot = binding?.kind === 'ai' ? getProjectForCwd(binding.projectRootPath) : null
    return byRoot ?? getProjectForCwd(getBindingCwd(binding, getScriptById))
  }
  const getLayoutProject = (root: LayoutNode | null) =>
    getProjectById(dominantPaneBindingKey(root, binding => getProjectForBinding(binding)?.id ?? null))

  return {
    getScriptById,
    getProjectById,
    getProjectForCwd,
    getProjectIdForCwd,
    getProjectForBinding,
    getLayoutProject,
    getDashboardProject(dashboardId) {
      const saved = state.data.dashboards.find(({ id }) => id === dashboardId)
      const chosen = getProjectById(saved?.attachedProjectId)
      return saved && !chosen ? getLayoutProject(saved.root) : chosen
    },
    resolveWorkspaceLocation(path) {
      for (const env of roots.value) {
        const relativePath = path && getRelativePath(path, env.rootPath)
        if (relativePath) return { ...env, relativePath }
      }
      return null
    },
  }
}

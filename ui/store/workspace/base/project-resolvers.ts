import type { Project, ProjectScript, ScriptGroup } from '@shared/contract/workspace.ts'
import { getRelativePath, isPathInside } from '@shared/paths.ts'
import { listProjectEnvs } from '@shared/project-envs.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { getBindingCwd } from '@shared/workspace/pane-bindings.ts'
import { computed, type ComputedRef, toRaw } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { dominantPaneBindingKey } from '@/model/workspace/tabs/dominant-key.ts'
import { type EnvLocation, isSameEnvLocation } from '@/model/workspace/panes/pane-environments.ts'
import { computedEach } from '../../app/computed-each.ts'

export type OwnedScript = ProjectScript & { projectId: string }
/** A path inside a project or one of its worktrees. */
export interface WorkspacePlace extends EnvLocation {
  relativePath: string
}

export interface ProjectResolvers {
  allScripts: ComputedRef<ReadonlyMap<string, OwnedScript>>
  getScriptById: (scriptId: string) => OwnedScript | null
  getProjectById: (projectId: string | null | undefined) => Project | null
  getProjectForCwd: (path: string | null | undefined) => Project | null
  /** Depends only on the projects' folders, so that other changes of a project don't cause a recomputation. */
  getProjectIdForCwd: (path: string | null | undefined) => string | null
  getProjectForBinding: (binding: PaneBinding | null) => Project | null
  getLayoutProject: (root: LayoutNode | null) => Project | null
  /** The project chosen for a saved dashboard, or else that of its layout. */
  getDashboardProject: (dashboardId: string | null | undefined) => Project | null
  /** Null for paths outside of all projects, and for the projects' own folders. */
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
    // Scripts are always replaced as a whole. Making each of thousands reactive would be slow.
    ownedScripts(projectId, toRaw(scriptGroups)),
  )
  const allScripts = computed(() => new Map(state.data.projects.flatMap(project => [...scriptsOf(project)])))
  /** Custom scripts, whose ids don't begin with the project's id. */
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
  /** Folders of all projects and their worktrees, the longest path first, so that the innermost one matches. */
  const roots = computed<readonly EnvLocation[]>(before => {
    const now = state.data.projects
      .flatMap(project => listProjectEnvs(project, state.git.linkedWorktrees[project.id]))
      .map(({ id: envId, projectId, rootPath }) => ({ projectId, envId, rootPath }))
      .toSorted((a, b) => b.rootPath.length - a.rootPath.length)
    const isSame =
      before?.length === now.length &&
      now.every((env, n) => isSameEnvLocation(env, before[n]!) && env.rootPath === before[n]!.rootPath)
    return isSame ? before : now
  })

  /** Reads the project from the script's id, so that the scripts of other projects aren't computed. */
  const findScriptProject = (id: string) => projects.value.get(id.slice(0, id.indexOf(':')))
  function getScriptById(id: string): OwnedScript | null {
    const project = findScriptProject(id)
    return (project ? scriptsOf(project) : customScripts.value).get(id) ?? null
  }
  const getProjectById = (id: string | null | undefined) => (id && projects.value.get(id)) || null
  /** Caches lookups by path until the folders change: every thread asks after each of its changes. */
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
      // The script may be missing on the current branch while it still runs.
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
    allScripts,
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

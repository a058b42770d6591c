import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import type { Project, WorkspaceTab } from '@shared/contract/workspace.ts'
import { isPathInside } from '@shared/paths.ts'
import {
  findEnv,
  listProjectEnvs,
  LOCAL_ENV_ID,
  type ProjectEnv,
  worktreePathOfEnvId,
} from '@shared/project-envs.ts'
import { findLeaf, listByNearness, listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { isTerminalBinding } from '@shared/workspace/pane-bindings.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { aggregateScriptStatus, paneDisplayStatus } from '@/model/terminals/script-status.ts'
import {
  type EnvLocation,
  getBindingEnvId,
  getPaneEnvId,
  retargetBindingToEnv,
} from '@/model/workspace/panes/pane-environments.ts'
import { findTab } from '@/model/workspace/tabs/tab-lookup.ts'
import { type AiLeaf, isAiLeaf, threadKeysInEnv } from './env-ai-panes.ts'
import type { WorkspaceSelectors } from './workspace-selectors.ts'

export type WorktreeEnv = ProjectEnv<GitLinkedWorktree>

export interface ProjectEnvs {
  /** Returns the places where the project can be worked on: its own folder, then its worktrees. */
  getProjectEnvs: (projectId: string) => WorktreeEnv[]
  getActiveEnvId: (tabId: string, projectId: string) => string
  getTabEnvProjects: (tabId: string) => Project[]
  listThreadPanes: (tabId: string, projectId: string) => AiLeaf[]
  /** Returns the pane's project. If the pane's command ran in a worktree that was removed, the project is still found. */
  getPaneProject: (leaf: LayoutLeaf) => Project | null
  /** Returns the folder or worktree in which a pane works, and in which new panes beside it start. Null without a project. */
  getPaneEnvLocation: (tabId: string, paneId: string) => EnvLocation | null
  /** Whether the pane's worktree was removed. Its thread or terminal can still be read. */
  isWorktreeGone: (binding: PaneBinding | null) => boolean
  /**
   * Returns the combined status of everything that the tab has open in this folder or worktree, even in hidden panes. Null if
   * there is nothing.
   */
  getEnvDisplayStatus: (tabId: string, projectId: string, envId: string) => string | null
  /**
   * Returns what a new pane shows, moved to the worktree that the tab uses for the project. If a worktree is given already, that
   * one stays.
   */
  bindInTab: (tab: WorkspaceTab, binding: PaneBinding) => PaneBinding
  /** Returns the tab as if it used the worktree of this pane. New panes beside that one then open in the same worktree. */
  tabSeenFrom: (tab: WorkspaceTab, paneId: string | null) => WorkspaceTab
}

export function createProjectEnvs(
  state: AppState,
  { getProjectById, getProjectForBinding }: WorkspaceSelectors,
): ProjectEnvs {
  function getProjectEnvs(projectId: string): WorktreeEnv[] {
    const project = getProjectById(projectId)
    return project ? listProjectEnvs(project, state.git.linkedWorktrees[projectId]) : []
  }
  const envIdOf = (tab: WorkspaceTab | undefined, projectId: string) =>
    tab?.activeEnvByProject?.[projectId] ?? LOCAL_ENV_ID
  const rootsOf = (projectId: string) => getProjectEnvs(projectId).map(({ rootPath }) => rootPath)
  const getPaneProject = ({ binding, envBindings }: LayoutLeaf) =>
    getProjectForBinding(binding) ?? getProjectForBinding(envBindings?.[LOCAL_ENV_ID] ?? null)

  function getPaneEnvLocation(tabId: string, paneId: string): EnvLocation | null {
    const tab = findTab(state, tabId)
    const leaf = findLeaf(tab?.root ?? null, paneId)
    const project = leaf && getPaneProject(leaf)
    if (!project) return null
    const envs = getProjectEnvs(project.id)
    const own = getPaneEnvId(leaf, tab, project.id, envs)
    // If a terminal's worktree was deleted, new panes beside it start in the worktree that the tab uses.
    const isGone = state.git.linkedWorktrees[project.id] && !findEnv(envs, own)
    const envId = isGone && isTerminalBinding(leaf.binding) ? envIdOf(tab, project.id) : own
    const rootPath = findEnv(envs, envId)?.rootPath ?? worktreePathOfEnvId(envId) ?? project.path
    return { projectId: project.id, envId, rootPath }
  }

  return {
    getProjectEnvs,
    getActiveEnvId: (tabId, projectId) => envIdOf(findTab(state, tabId), projectId),
    getTabEnvProjects(tabId) {
      const tab = findTab(state, tabId)
      const dashboard = state.data.dashboards.find(({ id }) => id === tab?.dashboardId)
      const projects = listLayoutPanes(tab?.root ?? null).map(({ binding }) => getProjectForBinding(binding))
      return [...new Set([getProjectById(dashboard?.attachedProjectId), ...projects])].filter(
        project => project !== null,
      )
    },
    listThreadPanes: (tabId, projectId) =>
      listLayoutPanes(findTab(state, tabId)?.root ?? null)
        .filter(isAiLeaf)
        .filter(({ binding }) => getProjectForBinding(binding)?.id === projectId),
    getPaneProject,
    getPaneEnvLocation,
    isWorktreeGone(binding) {
      const project = getProjectForBinding(binding)
      // Until the list of worktrees is loaded, none counts as removed.
      if (!project || !state.git.linkedWorktrees[project.id]) return false
      if (isTerminalBinding(binding)) return !findEnv(getProjectEnvs(project.id), getBindingEnvId(binding))
      if (binding?.kind !== 'ai' || !binding.projectRootPath) return false
      return !rootsOf(project.id).some(root => isPathInside(binding.cwd, root))
    },
    getEnvDisplayStatus(tabId, projectId, envId) {
      const tab = findTab(state, tabId)
      const statuses = listLayoutPanes(tab?.root ?? null).flatMap(leaf => {
        if (getProjectForBinding(leaf.binding)?.id !== projectId) return []
        if (isAiLeaf(leaf))
          return threadKeysInEnv(leaf.binding, envId, getProjectEnvs(projectId)).map(id =>
            paneDisplayStatus(state, aiThreadSessionKey(id)),
          )
        const isShown = getPaneEnvId(leaf, tab, projectId, getProjectEnvs(projectId)) === envId
        const binding = isShown ? leaf.binding : leaf.envBindings?.[envId]
        const key = binding && getBindingRuntimeKey(binding, leaf.id)
        return key ? paneDisplayStatus(state, key) : []
      })
      return statuses.length ? aggregateScriptStatus(statuses) : null
    },
    bindInTab(tab, binding) {
      // The thread will get a new worktree of its own.
      if (binding.kind === 'ai' && binding.target === 'newWorktree') return binding
      const projectId = getProjectForBinding(binding)?.id
      const env = projectId && findEnv(getProjectEnvs(projectId), envIdOf(tab, projectId))
      return env && env.kind === 'worktree' && !('envId' in binding && binding.envId)
        ? retargetBindingToEnv(binding, env, rootsOf(projectId))
        : binding
    },
    tabSeenFrom(tab, paneId) {
      // New panes beside an empty pane use the worktree of the nearest pane that isn't empty.
      const isEmpty = !!paneId && findLeaf(tab.root, paneId)?.binding === null
      const beside = isEmpty ? listByNearness(tab.root, paneId).find(({ binding }) => binding)?.id : paneId
      const place = beside && getPaneEnvLocation(tab.id, beside)
      // The pane's worktree was deleted, so nothing can open there.
      if (!place || !findEnv(getProjectEnvs(place.projectId), place.envId)) return tab
      return { ...tab, activeEnvByProject: { ...tab.activeEnvByProject, [place.projectId]: place.envId } }
    },
  }
}

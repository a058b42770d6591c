import { findEnv, isLocalEnvId, normalizeActiveEnvMap, worktreePathOfEnvId } from '@shared/project-envs.ts'
import { isPathInside } from '@shared/paths.ts'
import { findLeaf, listLayoutPanes, mapLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { isTerminalBinding } from '@shared/workspace/pane-bindings.ts'
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { watch } from 'vue'
import {
  getBindingEnvId,
  getPaneEnvId,
  getShownEnvId,
  switchLeafEnv,
} from '@/model/workspace/panes/pane-environments.ts'
import { allTabs, findTab } from '@/model/workspace/tabs/tab-lookup.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { findPaneWrittenIn, isWriting } from '@/platform/hand.ts'
import type { BackendSessions } from '../../ai/sessions/backend-sessions.ts'
import { type AiLeaf, createEnvAiPanes, isAiLeaf } from '../base/env-ai-panes.ts'
import type { WorktreeEnv } from '../base/project-envs.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'

export interface EnvSwitching {
  /** Lets the tab show the project in another environment. What runs in the one before runs on. */
  setActiveEnv: (
    tabId: string,
    projectId: string,
    envId: string,
    options?: {
      /** Nobody has chosen it for the tab, which only follows a thread: each pane goes on where its head says it works. */
      keepAiPanes?: boolean
      /**
       * There is nothing in it yet to be read: a thread goes there, or else the terminals. Everything else, such as a commit that
       * somebody is writing, goes on where its head says that it works.
       */
      isNew?: boolean
    },
  ) => void
  /** Lets the tab show what is only being made, unless the person chose another environment there meanwhile. */
  enterNewEnv: (
    tabId: string,
    projectId: string,
    make: () => Promise<string | null>,
    /** Somebody has chosen it for all that the tab shows. */
    options?: { takesAll?: boolean },
  ) => Promise<string | null>
  /** Keeps a pane in an environment of its project, whatever its tab shows; null lets it follow the tab again. */
  pinPaneEnv: (
    tabId: string,
    paneId: string,
    envId: string | null,
    /** Only until the person chooses an environment for the tab. */
    isPinPassing?: boolean,
  ) => void
  /** For a pane that came from elsewhere, such as a glance: it works on there, and its head says so. */
  applyTabEnvToPane: (tabId: string, paneId: string, fromEnvId: string) => void
  /**
   * Brings panes home whose worktree is gone; `former` are the environments known before. A terminal stays with what it holds
   * until somebody chooses another place: the next command isn't meant for another folder.
   */
  leaveRemovedEnvs: (projectId: string, former: readonly WorktreeEnv[]) => void
}

export function createEnvSwitching(
  context: WorkspaceContext,
  store: Parameters<typeof createEnvAiPanes>[1] & Pick<BackendSessions, 'moveUnsentThread'>,
): EnvSwitching {
  const { state, changeLayout, getProjectEnvs, getProjectForBinding } = context
  const aiPanes = createEnvAiPanes(state, store)

  function editPanes(tab: WorkspaceTab, edit: (leaf: LayoutLeaf) => LayoutLeaf): void {
    if (tab.root) changeLayout(tab, mapLayoutPanes(tab.root, edit))
  }
  function chooseEnv(tab: WorkspaceTab, projectId: string, envId: string): void {
    tab.activeEnvByProject = normalizeActiveEnvMap({ ...tab.activeEnvByProject, [projectId]: envId })
  }
  /** What was left in a worktree that is gone takes the way through the project's own folder, where its place is known. */
  function switchEnv(
    leaf: LayoutLeaf,
    from: string,
    env: WorktreeEnv,
    envs: readonly WorktreeEnv[],
  ): LayoutLeaf {
    const roots = envs.map(({ rootPath }) => rootPath)
    const local = envs[0]!
    return isGone(envs, from)
      ? switchLeafEnv(switchLeafEnv(leaf, from, local, roots), local.id, env, roots)
      : switchLeafEnv(leaf, from, env, roots)
  }
  /** The folder for whose changes a tab is there. */
  const changesOf = ({ dashboardId, root }: WorkspaceTab) =>
    !dashboardId && root?.kind === 'terminal' && root.binding?.kind === 'gitCommit' ? root.binding.cwd : null
  /** Come home from a worktree, such a tab may be a second one with the project's own changes. */
  function closeTwins(cameHome: readonly WorkspaceTab[]): void {
    const twins = new Set<string>()
    const isShown = (folder: string | null, besides: string) =>
      state.tabs.some(
        ({ id, root }) =>
          id !== besides &&
          !twins.has(id) &&
          listLayoutPanes(root).some(
            ({ binding }) => binding?.kind === 'gitCommit' && binding.cwd === folder,
          ),
      )
    for (const tab of cameHome)
      if (tab.id !== state.activeTabId && isShown(changesOf(tab), tab.id)) twins.add(tab.id)
    if (!twins.size) return
    const isTwin = ({ id }: WorkspaceTab) => twins.has(id)
    context.removeForGood(isTwin, () => {
      state.tabs = state.tabs.filter(tab => !isTwin(tab))
      for (const id of twins) delete state.focusedPaneByTab[id]
      context.syncActiveTabAfterRemoval('', 0)
    })
  }
  const isGone = (envs: readonly WorktreeEnv[], id: string | null | undefined): id is string =>
    !isLocalEnvId(id) && !findEnv(envs, id)

  function leaveRemovedEnvs(projectId: string, former: readonly WorktreeEnv[]): void {
    const envs = getProjectEnvs(projectId)
    const local = envs[0]
    const project = context.getProjectById(projectId)
    if (!local || !project) return
    const activeIds = allTabs(state).map(tab => tab.activeEnvByProject?.[projectId])
    const gone = new Set([...former.map(({ id }) => id), ...activeIds].filter(id => isGone(envs, id)))
    /** The folder of a command in a removed worktree no longer tells its project. */
    function isOfProject(binding: PaneBinding | null): boolean {
      const own = getProjectForBinding(binding)
      return own ? own.id === projectId : gone.has(getBindingEnvId(binding))
    }
    const folders = [...gone].flatMap(id => worktreePathOfEnvId(id) ?? [])
    const away = state.tabs.filter(tab => folders.some(folder => isPathInside(changesOf(tab) ?? '', folder)))
    for (const tab of allTabs(state)) {
      const active = tab.activeEnvByProject?.[projectId]
      if (isGone(envs, active)) {
        chooseEnv(tab, projectId, local.id)
        context.markDashboardDirty(tab)
      }
      editPanes(tab, leaf => {
        if (isAiLeaf(leaf)) return aiPanes.leaveFolders(leaf, project, folders, envs)
        if (![leaf.binding, ...Object.values(leaf.envBindings ?? {})].some(isOfProject)) return leaf
        const left = [leaf.pinnedEnvId ?? active, getBindingEnvId(leaf.binding)].find(id => isGone(envs, id))
        const parked = Object.entries(leaf.envBindings ?? {})
        const isSettled = left === leaf.pinnedEnvId && isTerminalBinding(leaf.binding) && leaf.isPinPassing
        if ((!left || isSettled) && !parked.some(([id]) => isGone(envs, id))) return leaf
        if (left) gone.add(left)
        const roots = [
          ...[...envs, ...former].map(({ rootPath }) => rootPath),
          worktreePathOfEnvId(left) ?? local.rootPath,
        ]
        const isHome = context.getActiveEnvId(tab.id, projectId) === local.id
        const pin = { pinnedEnvId: isHome ? null : local.id, isPinPassing: !isHome }
        const home = left ? switchLeafEnv({ ...leaf, ...pin }, left, local, roots) : leaf
        const kept = Object.entries(home.envBindings ?? {}).filter(([id]) => !isGone(envs, id))
        if (left && isTerminalBinding(leaf.binding)) {
          const envBindings = { ...Object.fromEntries(kept), [local.id]: home.binding! }
          return { ...leaf, pinnedEnvId: left, isPinPassing: true, envBindings }
        }
        return { ...home, envBindings: kept.length ? Object.fromEntries(kept) : null }
      })
    }
    closeTwins(away)
    for (const envId of gone)
      invokeBackend('release_env_terminal_runtimes', { envId, onlyIfGone: true }).catch(context.setError)
  }

  // A step back, or a tab or dashboard that is opened again, may bring a worktree back that is gone since.
  watch(
    () =>
      state.tabs.flatMap(({ activeEnvByProject }) =>
        Object.entries(activeEnvByProject ?? {}).flatMap(([projectId, envId]) =>
          state.git.linkedWorktrees[projectId] && isGone(getProjectEnvs(projectId), envId) ? projectId : [],
        ),
      ),
    projectIds => new Set(projectIds).forEach(id => leaveRemovedEnvs(id, [])),
  )

  /** Takes the pane to where it works after `change`. */
  function movePane(tabId: string, paneId: string, change: (leaf: LayoutLeaf) => LayoutLeaf): void {
    const tab = findTab(state, tabId)
    const leaf = findLeaf(tab?.root ?? null, paneId)
    const projectId = leaf && context.getPaneProject(leaf)?.id
    if (!tab || !projectId || leaf.binding?.kind === 'ai') return
    const envs = getProjectEnvs(projectId)
    const from = getShownEnvId(leaf, tab, projectId, envs)
    const changed = change(leaf)
    const env = findEnv(envs, getPaneEnvId(changed, tab, projectId, envs))
    const next = env ? switchEnv(changed, from, env, envs) : changed
    editPanes(tab, pane => (pane.id === paneId ? next : pane))
  }

  /** Of agents side by side the one that somebody is at, or else one that works where the tab does. */
  function findThreadInUse(tabId: string, projectId: string): AiLeaf | undefined {
    const threads = context.listThreadPanes(tabId, projectId)
    const active = context.getActiveEnvId(tabId, projectId)
    return (
      threads.find(({ id }) => id === state.focusedPaneByTab[tabId]) ??
      threads.find(({ binding }) => getBindingEnvId(binding, getProjectEnvs(projectId)) === active) ??
      threads[0]
    )
  }
  function turnTo(tab: WorkspaceTab, { id }: LayoutLeaf): void {
    if (tab.id === state.activeTabId) context.focusPane(tab.id, id, { keepKeyboard: true })
    else state.focusedPaneByTab[tab.id] = id
  }

  const switching: EnvSwitching = {
    pinPaneEnv: (tabId, paneId, envId, isPinPassing = false) =>
      void context.commitHistoryMutation(() =>
        movePane(tabId, paneId, leaf => ({ ...leaf, pinnedEnvId: envId, isPinPassing })),
      ),
    applyTabEnvToPane(tabId, paneId, fromEnvId) {
      const tab = findTab(state, tabId)
      const projectId = getProjectForBinding(findLeaf(tab?.root ?? null, paneId)?.binding ?? null)?.id
      const envs = projectId ? getProjectEnvs(projectId) : []
      const env = projectId && findEnv(envs, context.getActiveEnvId(tabId, projectId))
      if (tab && env)
        editPanes(tab, leaf => (leaf.id === paneId ? context.followTab(leaf, fromEnvId, env) : leaf))
    },
    setActiveEnv(tabId, projectId, envId, { keepAiPanes = false, isNew = false } = {}) {
      const tab = findTab(state, tabId)
      const envs = getProjectEnvs(projectId)
      const env = findEnv(envs, envId)
      const from = context.getActiveEnvId(tabId, projectId)
      const isOther = env?.id !== from
      if (!tab || !env) return
      if (!isOther && keepAiPanes) return
      const threads = keepAiPanes ? [] : context.listThreadPanes(tabId, projectId)
      const inUse = keepAiPanes ? undefined : findThreadInUse(tabId, projectId)
      const keepsOthers = keepAiPanes || (isNew && !!inUse)
      const shown = inUse && aiPanes.findPaneFor(threads, inUse, env.id, envs)
      context.commitHistoryMutation(() => {
        if (isOther) chooseEnv(tab, projectId, env.id)
        if (shown && (isNew || inUse.id === state.focusedPaneByTab[tabId])) turnTo(tab, shown)
        editPanes(tab, leaf => {
          const project = context.getPaneProject(leaf)
          if (project?.id !== projectId) return leaf
          if (isAiLeaf(leaf)) return leaf.id === shown?.id ? aiPanes.enterEnv(leaf, project, env, envs) : leaf
          if (keepsOthers || (isNew && !isTerminalBinding(leaf.binding)))
            return context.followTab(leaf, from, env)
          const { isPinPassing, pinnedEnvId } = leaf
          return pinnedEnvId && !isPinPassing
            ? leaf
            : switchEnv({ ...leaf, pinnedEnvId: null, isPinPassing: false }, pinnedEnvId ?? from, env, envs)
        })
        if (isOther) context.markDashboardDirty(tab)
      })
    },
    async enterNewEnv(tabId, projectId, make, { takesAll = false } = {}) {
      const before = context.getActiveEnvId(tabId, projectId)
      const envId = await make()
      const isStill = (...known: string[]) => known.includes(context.getActiveEnvId(tabId, projectId))
      const env = findEnv(getProjectEnvs(projectId), envId)
      if (!env || !isStill(before)) return envId
      const thread = findThreadInUse(tabId, projectId)
      const threadId = thread?.binding.threadId
      const goesAlong = !!threadId && (await store.moveUnsentThread(threadId, env.rootPath))
      // Who has gone on writing in what would change has turned away from what was still being made.
      const writtenIn = !goesAlong && isWriting() ? findPaneWrittenIn() : null
      const isAway = writtenIn !== null && writtenIn === (thread?.id ?? writtenIn)
      if (isStill(before, env.id) && !isAway)
        switching.setActiveEnv(tabId, projectId, env.id, { isNew: !takesAll })
      return envId
    },
    leaveRemovedEnvs,
  }
  return switching
}

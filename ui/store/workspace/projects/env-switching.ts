import { findEnv, isLocalEnvId, normalizeActiveEnvMap, worktreePathOfEnvId } from '@shared/project-envs.ts'
import { isPathInside } from '@shared/paths.ts'
import { findLeaf, listLayoutPanes, mapLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { isTerminalBinding } from '@shared/workspace/pane-bindings.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { watch } from 'vue'
import { getBindingEnvId, getPaneEnvId, switchLeafEnv } from '@/model/workspace/panes/pane-environments.ts'
import { isSessionBegun } from '@/model/ai/page-session.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { paneDisplayStatus } from '@/model/terminals/script-status.ts'
import { allTabs, findTab } from '@/model/workspace/tabs/tab-lookup.ts'
import { invokeBackend, useToastQueue } from '@/platform/backend-bridge.ts'
import { findPaneWrittenIn, isAtField } from '@/platform/hand.ts'
import type { BackendSessions } from '../../ai/sessions/backend-sessions.ts'
import { type AiLeaf, createEnvAiPanes, isAiLeaf } from '../base/env-ai-panes.ts'
import type { WorktreeEnv } from '../base/project-envs.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'

export interface EnvSwitching {
  /**
   * Switches a tab to another worktree of the project, or to the project's own folder. If the tab has an AI pane, only that pane
   * switches; otherwise all panes that aren't pinned. Running terminals continue where they are.
   */
  setActiveEnv: (
    tabId: string,
    projectId: string,
    envId: string,
    options?: {
      /** Set when the tab only follows a thread that got the focus. The panes then stay in their worktrees. */
      keepPanes?: boolean
      /**
       * Set when the worktree was just created. Only idle terminals then switch to it, because other panes may contain unfinished
       * work, such as a commit message.
       */
      isNew?: boolean
    },
  ) => void
  /**
   * Creates a worktree and switches the tab to it, unless the user has chosen another one meanwhile. Panes in use stay where they
   * are. If no pane can switch, a toast leads to the new worktree.
   */
  enterNewEnv: (
    tabId: string,
    projectId: string,
    make: () => Promise<string | null>,
  ) => Promise<string | null>
  /** Moves a pane to a worktree of its project and pins it there, so that it no longer switches with the tab. Null unpins it. */
  pinPaneEnv: (
    tabId: string,
    paneId: string,
    envId: string | null,
    /** If false, the pane is moved, but not pinned. It then switches with the tab next time. */
    options?: { isKept?: boolean },
  ) => void
  /**
   * Moves panes from deleted worktrees to the project's own folder. `former` lists the worktrees that were known before.
   * Terminals stay until the user chooses another worktree, so that their next command doesn't run in an unexpected folder.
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
  /**
   * Moves a pane from one worktree to another. If the old one was deleted, its path may be unknown, so the pane first moves to
   * the project's own folder.
   */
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
  /** If the tab only shows the changes of a folder, returns that folder. */
  const changesOf = ({ dashboardId, root }: WorkspaceTab) =>
    !dashboardId && root?.kind === 'terminal' && root.binding?.kind === 'gitCommit' ? root.binding.cwd : null
  /** Closes tabs that show the same changes as another tab, because their own worktree was deleted. */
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
    /**
     * Whether a pane belongs to this project. If its worktree was deleted, the folder no longer tells, but the worktree's id
     * does.
     */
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
        const known = [...envs, ...former]
        const shown = { activeEnvByProject: active ? { [projectId]: active } : null }
        const left = [getPaneEnvId(leaf, shown, projectId, known), leaf.pinnedEnvId].find(id =>
          isGone(envs, id),
        )
        const parked = Object.entries(leaf.envBindings ?? {})
        const kept = Object.fromEntries(parked.filter(([id]) => !isGone(envs, id)))
        const isClean = Object.keys(kept).length === parked.length
        const stays = isTerminalBinding(leaf.binding)
        if (isClean && (!left || (stays && kept[local.id] && !leaf.pinnedEnvId))) return leaf
        if (!left) return { ...leaf, envBindings: kept }
        gone.add(left)
        const roots = [...known.map(({ rootPath }) => rootPath), worktreePathOfEnvId(left) ?? local.rootPath]
        const home = switchLeafEnv({ ...leaf, pinnedEnvId: null, envBindings: kept }, left, local, roots)
        if (stays) return { ...leaf, pinnedEnvId: null, envBindings: { ...kept, [local.id]: home.binding! } }
        delete kept[local.id]
        return { ...home, envBindings: kept }
      })
    }
    closeTwins(away)
    for (const envId of gone)
      invokeBackend('release_env_terminal_runtimes', { envId, onlyIfGone: true }).catch(context.setError)
  }

  // Undo, or reopening a tab or dashboard, may bring back a worktree that was deleted since. The tab must leave it again.
  watch(
    () =>
      state.tabs.flatMap(({ activeEnvByProject }) =>
        Object.entries(activeEnvByProject ?? {}).flatMap(([projectId, envId]) =>
          state.git.linkedWorktrees[projectId] && isGone(getProjectEnvs(projectId), envId) ? projectId : [],
        ),
      ),
    projectIds => new Set(projectIds).forEach(id => leaveRemovedEnvs(id, [])),
  )

  /** Returns the AI pane with the focus. If no AI pane has it, returns one that works in the tab's worktree. */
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

  /** Whether the pane is a terminal in which no command runs. Switching to another worktree would hide a running one. */
  function isIdleTerminal({ id, binding }: LayoutLeaf): boolean {
    const key = getBindingRuntimeKey(binding, id)
    return isTerminalBinding(binding) && (!key || paneDisplayStatus(state, key) !== 'running')
  }
  function offerWay(tabId: string, env: WorktreeEnv, hasThread: boolean): void {
    function openThread(): void {
      if (!findTab(state, tabId)) return
      context.activateTab(tabId)
      switching.setActiveEnv(tabId, env.projectId, env.id)
    }
    async function openTerminal(): Promise<void> {
      const { showEnvTerminal } = await import('../panes/open-env-terminal.ts')
      const { useVelmora } = await import('../../useVelmora.ts')
      showEnvTerminal(useVelmora(), env.projectId, env.id)
    }
    const action = hasThread
      ? { label: 'New thread there', onClick: openThread }
      : { label: 'Open terminal', onClick: () => void openTerminal() }
    useToastQueue().add({
      title: `Worktree “${env.label}” is ready`,
      icon: 'i-lucide-circle-check',
      actions: [{ ...action, color: 'neutral', variant: 'outline' }],
    })
  }

  const switching: EnvSwitching = {
    pinPaneEnv(tabId, paneId, envId, { isKept = true } = {}) {
      const tab = findTab(state, tabId)
      const leaf = findLeaf(tab?.root ?? null, paneId)
      const projectId = leaf && context.getPaneProject(leaf)?.id
      if (!tab || !projectId || isAiLeaf(leaf)) return
      const envs = getProjectEnvs(projectId)
      const env = findEnv(envs, envId ?? context.getActiveEnvId(tabId, projectId))
      const pinned = { ...leaf, pinnedEnvId: isKept ? envId : null }
      const next = env ? switchEnv(pinned, getPaneEnvId(leaf, tab, projectId, envs), env, envs) : pinned
      context.commitHistoryMutation(() => editPanes(tab, pane => (pane.id === paneId ? next : pane)))
    },
    setActiveEnv(tabId, projectId, envId, { keepPanes = false, isNew = false } = {}) {
      const tab = findTab(state, tabId)
      const envs = getProjectEnvs(projectId)
      const env = findEnv(envs, envId)
      const isOther = env?.id !== context.getActiveEnvId(tabId, projectId)
      if (!tab || !env || (!isOther && keepPanes)) return
      const inUse = keepPanes ? undefined : findThreadInUse(tabId, projectId)
      const threads = context.listThreadPanes(tabId, projectId)
      const shown = inUse && aiPanes.findPaneFor(threads, inUse, env.id, envs)
      function follow(leaf: LayoutLeaf): LayoutLeaf {
        const project = context.getPaneProject(leaf)
        if (project?.id !== projectId) return leaf
        if (shown) return leaf.id === shown.id ? aiPanes.enterEnv(shown, project, env!, envs) : leaf
        const stays = leaf.pinnedEnvId || (isNew && !isIdleTerminal(leaf))
        return stays ? leaf : switchEnv(leaf, getPaneEnvId(leaf, tab, projectId, envs), env!, envs)
      }
      context.commitHistoryMutation(() => {
        if (shown) turnTo(tab, shown)
        if (!keepPanes) editPanes(tab, follow)
        if (!isOther) return
        chooseEnv(tab, projectId, env.id)
        context.markDashboardDirty(tab)
      })
    },
    async enterNewEnv(tabId, projectId, make) {
      const before = context.getActiveEnvId(tabId, projectId)
      const known = getProjectEnvs(projectId)
      const envId = await make()
      const isStill = (...known: string[]) => known.includes(context.getActiveEnvId(tabId, projectId))
      const env = findEnv(getProjectEnvs(projectId), envId)
      if (!env || !isStill(before)) return envId
      const isMade = !findEnv(known, env.id)
      const thread = findThreadInUse(tabId, projectId)
      const threadId = thread?.binding.threadId
      const session = threadId && state.aiSessions[aiThreadSessionKey(threadId)]
      // The thread has messages already, and the user may be writing the next one. If another thread took its place, that message
      // would go there.
      if (session && isSessionBegun(session) && isMade) {
        offerWay(tabId, env, true)
        return envId
      }
      const goesAlong = !!threadId && (await store.moveUnsentThread(threadId, env.rootPath))
      // If the user is typing in the pane that would switch to the new worktree, it stays.
      const writtenIn = !goesAlong && isAtField() ? findPaneWrittenIn() : null
      const isAway = writtenIn !== null && writtenIn === (thread?.id ?? writtenIn)
      if (!isStill(before, env.id)) return envId
      const root = findTab(state, tabId)?.root ?? null
      const canGo = (leaf: LayoutLeaf) =>
        !leaf.pinnedEnvId && isIdleTerminal(leaf) && context.getPaneProject(leaf)?.id === projectId
      const isSeen = !isAway && (!!thread || listLayoutPanes(root).some(canGo))
      if (isSeen || (!isAway && !root)) switching.setActiveEnv(tabId, projectId, env.id, { isNew: true })
      if (!isSeen && isMade) offerWay(tabId, env, !!thread)
      return envId
    },
    leaveRemovedEnvs,
  }
  return switching
}

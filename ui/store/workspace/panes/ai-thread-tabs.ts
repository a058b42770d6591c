import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { paneThreadTabs } from '@shared/ai/thread-tabs.ts'
import { baseAgentId, defaultAgentIn } from '@shared/agent-ids.ts'
import { LOCAL_ENV_ID } from '@shared/project-envs.ts'
import { findLeaf, listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { AiBinding, PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { createAiBinding } from '@shared/workspace/pane-binding-factories.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { computed, watch } from 'vue'
import { normalizeModelId } from '@/model/ai/models/models.ts'
import { isSessionInUse } from '@/model/ai/page-session.ts'
import {
  beginThread,
  switchPaneThread,
  threadsAfterClose,
  threadTabsForReuse,
  withThreadContexts,
} from '@/model/ai/threads/pane-threads.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { moveListItem } from '@/model/app/lists.ts'
import { truncateAtWord } from '@/model/app/texts/text-excerpts.ts'
import { findAiPaneNode } from '@/model/workspace/panes/ai-panes.ts'
import { getBindingEnvId, getPaneEnvId } from '@/model/workspace/panes/pane-environments.ts'
import { findTab, findWorkspaceTab, getTab } from '@/model/workspace/tabs/tab-lookup.ts'
import type { SessionLifecycle } from '../../ai/sessions/session-lifecycle.ts'
import type { EnvSwitching } from '../projects/env-switching.ts'
import type { AiLeaf } from '../base/env-ai-panes.ts'
import { showUndoToastFor, tellUnfinished } from '../base/layout-undo-toast.ts'
import { replaceLeaf, replaceLeafContent } from '../base/layout-changes.ts'
import { shownPane } from '../base/shown-pane.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'

interface ReuseOptions {
  threadId?: string
  followsDefaultProvider?: boolean
  projectRootPath?: string | null
}

type ThreadPlace = Pick<AiBinding, 'cwd' | 'projectRootPath' | 'target'>

/** The threads in an AI pane. It shows one of them, and has a small tab for each. */
export interface AiThreadTabs {
  /** Begins a new thread in the pane, by default in the same folder as the current thread. */
  addAiThreadTab: (tabId: string, paneId: string, place?: ThreadPlace) => void
  activateAiThreadTab: (tabId: string, paneId: string, threadId: string) => void
  closeAiThreadTabs: (tabId: string, paneId: string, threadIds: readonly string[]) => void
  bindThreadAlone: (binding: AiBinding, threadId: string) => AiBinding
  takeOutThread: (tabId: string, paneId: string, threadId: string) => void
  reorderAiThreadTabs: (
    tabId: string,
    paneId: string,
    threadId: string,
    targetThreadId: string,
    placement: 'before' | 'after',
  ) => void
  /**
   * Call when the pane's thread has moved to another worktree. The tab switches to that worktree, too. If another pane of the
   * project has the focus, the tab only switches when the thread is focused.
   */
  followShownAiThread: (tabId: string, paneId: string) => void
  /** Call after panes or threads were closed. The tab switches to the worktree of a remaining thread or pane. */
  leaveClosedThreads: (tabId: string, closed: readonly (PaneBinding | null)[]) => void
  /**
   * Removes archived threads from all panes. A pane without other threads gets a new one. Returns a function that puts the
   * threads back, except in panes that were changed since. Null if no pane showed them.
   */
  closeArchivedAiThreads: (threadIds: readonly string[]) => (() => void) | null
  /** Shows the next or previous thread of the active pane. Returns false if there is no other thread. */
  cycleAiThreadTab: (direction: 'next' | 'previous') => boolean
  newAiThreadInPane: (tabId: string, paneId: string) => void
  reuseAiPaneForThread: (
    tabId: string,
    paneId: string,
    provider: string,
    cwd: string,
    label: string,
    options?: ReuseOptions,
  ) => void
  /** Creates the session of a new thread before its pane is rendered. The composer can then be used immediately. */
  preCreateFreshAiSession: (paneId: string, binding: AiBinding) => void
}

export function createAiThreadTabs(
  context: WorkspaceContext,
  { setActiveEnv }: Pick<EnvSwitching, 'setActiveEnv'>,
  store: Pick<SessionLifecycle, 'ensureAiSession'>,
): AiThreadTabs {
  const { state, changeLayout, commitHistoryMutation, focusPane, getProjectForBinding, requestPaneFocus } =
    context
  const findSession = (threadId: string) => state.aiSessions[aiThreadSessionKey(threadId)]

  const isInUse = (threadId: string) => isSessionInUse(findSession(threadId))
  /**
   * By id of a new thread, the thread that was shown before it. If the new thread is closed unused, the pane returns to the other
   * one.
   */
  const begunFrom = new Map<string, string>()
  function findOrigin(threadId: string | null): string | undefined {
    return state.aiThreadSummaries[threadId ?? '']?.turnCount ? undefined : begunFrom.get(threadId ?? '')
  }

  /** Changes what an AI pane shows, as one undo step. `change` returns null to leave it as it is. */
  function edit(
    tabId: string,
    paneId: string,
    change: (binding: AiBinding) => AiBinding | null,
  ): number | null {
    const tab = getTab(state, tabId)
    return commitHistoryMutation(() => {
      const binding = findAiPaneNode(tab, paneId)?.binding
      const next = binding && change(binding)
      if (!next) return
      changeLayout(
        tab,
        replaceLeaf(tab.root!, paneId, leaf => ({ ...leaf, binding: next })),
      )
      if (next.threadId !== binding.threadId) followShownThread(tabId, next)
      focusPane(tabId, paneId)
    })
  }
  function followShownThread(tabId: string, thread: AiBinding): void {
    const project = getProjectForBinding(thread)
    if (!project) return
    // The thread's worktree was deleted. The tab switches to the project's own folder, because the changes of another worktree
    // would look like those of this thread.
    const isGone = context.isWorktreeGone(thread)
    const envId = isGone ? LOCAL_ENV_ID : getBindingEnvId(thread, context.getProjectEnvs(project.id))
    setActiveEnv(tabId, project.id, envId, { keepPanes: true })
  }
  function replaceThreads(tab: WorkspaceTab, paneId: string, former: AiBinding, binding: AiBinding): void {
    changeLayout(
      tab,
      replaceLeaf(tab.root!, paneId, leaf => ({ ...leaf, binding })),
    )
    leaveClosedThreads(tab.id, [former])
  }
  /** Switches the tab to the worktree of a remaining thread. If there is none, to that of the focused pane. */
  function leaveClosedThreads(tabId: string, closed: readonly (PaneBinding | null)[]): void {
    const focused = state.focusedPaneByTab[tabId]
    for (const binding of closed) {
      const project = getProjectForBinding(binding)
      if (!project) continue
      const left = context.listThreadPanes(tabId, project.id)
      const envs = context.getProjectEnvs(project.id)
      const isHere = (thread: AiLeaf) =>
        getBindingEnvId(thread.binding, envs) === context.getActiveEnvId(tabId, project.id)
      const inUse = left.find(({ id }) => id === focused)
      const next = inUse ?? (binding?.kind === 'ai' && !left.some(isHere) ? left[0] : null)
      const stayed = findLeaf(getTab(state, tabId).root, focused ?? '')
      if (next) followShownThread(tabId, next.binding)
      else if (!left.length && stayed && context.getPaneProject(stayed)?.id === project.id)
        setActiveEnv(tabId, project.id, getPaneEnvId(stayed, getTab(state, tabId), project.id, envs), {
          keepPanes: true,
        })
    }
  }
  /** The focused thread, and whether its worktree is missing. The worktree may be created again while the thread is shown. */
  const shownPlace = computed(() => {
    const { paneId = '', tabId = '' } = shownPane.value ?? {}
    const tab = findWorkspaceTab(state, tabId)
    const thread = (tab && findAiPaneNode(tab, paneId)?.binding) ?? null
    return { isGone: context.isWorktreeGone(thread), tabId, thread }
  })
  watch(shownPlace, ({ isGone, tabId, thread }, before) => {
    if (!thread || thread.threadId !== before.thread?.threadId || isGone === before.isGone) return
    // The thread's new worktree is still being created, so there is nothing to switch to.
    if (thread.target === 'newWorktree' && thread.cwd === thread.projectRootPath) return
    context.changeWithoutStep(() => followShownThread(tabId, thread))
  })
  function preCreateFreshAiSession(paneId: string, binding: AiBinding): void {
    const { provider, cwd, label, threadId, target, projectRootPath } = binding
    const { model, effort, speed, mode, permissionMode, extendedContext } = binding
    const chosen = { model, effort, speed, mode, permissionMode, extendedContext }
    const set = Object.fromEntries(Object.entries(chosen).filter(([, value]) => value !== undefined))
    const options = { skipRecovery: true, target, projectRootPath, ...set }
    store.ensureAiSession(getBindingRuntimeKey(binding, paneId)!, provider, cwd, label, threadId, options)
  }
  /** If the thread's worktree was deleted, the new thread begins in the project's own folder instead. */
  function leaveGoneWorktree(binding: AiBinding): Partial<Pick<AiBinding, 'cwd' | 'target'>> {
    return context.isWorktreeGone(binding)
      ? { cwd: getProjectForBinding(binding)!.path, target: 'local' }
      : {}
  }
  /** Returns the fields of a new thread in the pane. If the pane follows the settings, the thread gets the default agent. */
  function freshFields(binding: AiBinding) {
    const { followsDefaultProvider, provider } = binding
    const { defaultAiModel } = state.settings
    // The label is set again, because it may still be the title of the previous thread.
    const label = `AI · ${getProjectForBinding(binding)?.name ?? 'Agent'}`
    const own = { ...leaveGoneWorktree(binding), label }
    return followsDefaultProvider
      ? {
          ...own,
          provider: defaultAgentIn(state.settings, getProjectForBinding(binding)?.id),
          model: normalizeModelId(defaultAiModel),
        }
      : // An account that was chosen for one thread doesn't serve others. They get the project's.
        { ...own, provider: baseAgentId(provider) }
  }
  function isElsewhere(former: PaneBinding | null, next: AiBinding, isFresh: boolean): boolean {
    if (former?.kind !== 'ai') return true
    const [before, after] = [getProjectForBinding(former), getProjectForBinding(next)]
    if (before && after && before.id !== after.id) return true
    const isOtherAgent = !next.followsDefaultProvider && former.provider !== next.provider
    return isFresh && (former.cwd !== next.cwd || isOtherAgent)
  }

  function activateAiThreadTab(tabId: string, paneId: string, threadId: string): void {
    edit(tabId, paneId, binding =>
      paneThreadTabs(binding).includes(threadId) ? switchPaneThread(binding, threadId, findSession) : null,
    )
  }
  const reuseAiPaneForThread: AiThreadTabs['reuseAiPaneForThread'] = (
    tabId,
    paneId,
    provider,
    cwd,
    label,
    { threadId, followsDefaultProvider, projectRootPath = null } = {},
  ) => {
    const tab = getTab(state, tabId)
    const isFresh = threadId === undefined
    commitHistoryMutation(() => {
      context.exitFullscreenBeforeTabMutation(tabId)
      const leaf = findLeaf(tab.root, paneId)
      if (!leaf) return
      const former = leaf.binding
      const agent = followsDefaultProvider ? { provider, followsDefaultProvider: true as const } : provider
      const made = createAiBinding(agent, cwd, label, threadId, { projectRootPath })
      const contextChanged = isElsewhere(former, made, isFresh)
      const shown = former?.kind === 'ai' && former.threadId ? findSession(former.threadId) : undefined
      // The shown thread is replaced if it has neither messages nor unsent text. Otherwise it stays as a tab.
      const isReplaced = isFresh || (!!shown && !isSessionInUse(shown))
      const threadTabs = threadTabsForReuse(former, made.threadId!, { contextChanged, isReplaced })
      const next = withThreadContexts(former?.kind === 'ai' ? former : null, {
        ...made,
        ...(threadTabs && { threadTabs }),
      })
      changeLayout(
        tab,
        // If the pane was an AI pane before, it keeps its other fields, such as the width of the subagents' panel.
        replaceLeaf(tab.root!, paneId, () =>
          former?.kind === 'ai' ? { ...leaf, binding: next } : replaceLeafContent(leaf, next),
        ),
      )
      followShownThread(tabId, next)
      const key = getBindingRuntimeKey(former, paneId)
      if (key && (former?.kind !== 'ai' || isReplaced))
        context.queuePaneDetach([{ paneId, key, aiThreadKeys: key.startsWith('ai:') ? [key] : [] }])
      if (isFresh) preCreateFreshAiSession(paneId, next)
      focusPane(tabId, paneId)
      // Needed if the pane already had the focus: `focusPane` then doesn't move the keyboard focus.
      requestPaneFocus(paneId)
    })
  }

  return {
    leaveClosedThreads,
    preCreateFreshAiSession,
    followShownAiThread(tabId, paneId) {
      const tab = findTab(state, tabId)
      const binding = tab && findAiPaneNode(tab, paneId)?.binding
      const project = getProjectForBinding(binding ?? null)
      if (!binding || !project) return
      const inUse = findLeaf(tab.root, state.focusedPaneByTab[tabId] ?? '')
      const isAlone = context.listThreadPanes(tabId, project.id).length === 1
      if (inUse?.id === paneId || isAlone) commitHistoryMutation(() => followShownThread(tabId, binding))
    },
    activateAiThreadTab,
    reuseAiPaneForThread,
    addAiThreadTab(tabId, paneId, place) {
      edit(tabId, paneId, binding => {
        const fields = { ...freshFields(binding), ...place }
        const next = beginThread(binding, paneThreadTabs(binding), findSession, fields)
        preCreateFreshAiSession(paneId, next)
        if (binding.threadId) begunFrom.set(next.threadId!, binding.threadId)
        return next
      })
      requestPaneFocus(paneId)
    },
    closeAiThreadTabs(tabId, paneId, threadIds) {
      const step = edit(tabId, paneId, binding => {
        const left = threadsAfterClose(paneThreadTabs(binding), binding.threadId, threadIds)
        if (!left) return null
        const origin = left.threads.find(id => id === findOrigin(binding.threadId))
        const isClosed = !left.threads.includes(binding.threadId ?? '')
        const next = (isClosed && origin) || left.threadId
        return switchPaneThread(binding, next, findSession, left.threads)
      })
      context.noteClosing(step)
      const isAtWork = (id: string) => context.isAtWork(aiThreadSessionKey(id))
      const missed = threadIds.flatMap(id => {
        const thread = state.aiThreadSummaries[id]
        const words = state.aiSessions[aiThreadSessionKey(id)]?.composer?.text.trim()
        if (isAtWork(id)) return { id, name: thread!.title }
        // A thread without messages appears in no list, so the toast must mention its unsent prompt.
        return words && !thread?.turnCount ? { id, name: truncateAtWord(words, 60) } : []
      })
      if (!missed.length) return
      const title = threadIds.some(isAtWork) ? 'Closed while at work' : 'Closed, not sent'
      const description = missed.map(({ id, name }) =>
        isAtWork(id) ? `“${name}” ${tellUnfinished(state.aiThreadSummaries[id])}` : `“${name}”`,
      )
      const putBack = () =>
        edit(tabId, paneId, binding =>
          switchPaneThread(binding, missed[0]!.id, findSession, [
            ...new Set([...paneThreadTabs(binding), ...threadIds]),
          ]),
        )
      showUndoToastFor(context, { title, description, step, gone: [], putBack })
    },
    bindThreadAlone: (binding, threadId) => switchPaneThread(binding, threadId, findSession, null),
    takeOutThread(tabId, paneId, threadId) {
      const tab = findTab(state, tabId)
      const former = tab && findAiPaneNode(tab, paneId)?.binding
      const left = former && threadsAfterClose(paneThreadTabs(former), former.threadId, [threadId])
      if (left)
        replaceThreads(
          tab,
          paneId,
          former,
          switchPaneThread(former, left.threadId, findSession, left.threads),
        )
    },
    closeArchivedAiThreads(threadIds) {
      const shown = state.tabs.flatMap(tab =>
        listLayoutPanes(tab.root).flatMap(({ binding, id }) => {
          const threads = binding?.kind === 'ai' ? paneThreadTabs(binding) : []
          return threads.some(thread => threadIds.includes(thread)) ? { tabId: tab.id, paneId: id } : []
        }),
      )
      const changes: { tabId: string; paneId: string; former: AiBinding; next: AiBinding }[] = []
      if (!shown.length) return null
      commitHistoryMutation(() => {
        for (const { paneId, tabId } of shown) {
          const tab = getTab(state, tabId)
          const binding = findAiPaneNode(tab, paneId)?.binding
          if (!binding) continue
          const left = threadsAfterClose(paneThreadTabs(binding), binding.threadId, threadIds)
          const next = left
            ? switchPaneThread(binding, left.threadId, findSession, left.threads)
            : beginThread(binding, [], findSession, freshFields(binding))
          replaceThreads(tab, paneId, binding, next)
          if (!left) preCreateFreshAiSession(paneId, next)
          changes.push({ tabId, paneId, former: binding, next })
        }
      })
      return () => {
        const untouched = changes.flatMap(({ former, next, paneId, tabId }) => {
          const tab = findTab(state, tabId)
          const now = tab && findAiPaneNode(tab, paneId)?.binding
          const isSame =
            now?.threadId === next.threadId && String(paneThreadTabs(now)) === String(paneThreadTabs(next))
          if (!tab || !isSame) return []
          // If the user has written in the thread that replaced the archived one, that thread stays as a tab.
          const begun = [next.threadId!].filter(id => !paneThreadTabs(former).includes(id) && isInUse(id))
          const threads = [...paneThreadTabs(former), ...begun]
          const back = begun.length && switchPaneThread(former, former.threadId!, findSession, threads)
          return [{ tab, paneId, former: back || former, next }]
        })
        if (!untouched.length) return
        commitHistoryMutation(() => {
          for (const { former, next, paneId, tab } of untouched) replaceThreads(tab, paneId, next, former)
        })
      }
    },
    reorderAiThreadTabs(tabId, paneId, threadId, targetThreadId, placement) {
      const pane = findAiPaneNode(getTab(state, tabId), paneId)
      const order = pane?.binding.threadTabs ?? []
      const threadTabs = moveListItem(order, id => id, threadId, targetThreadId, placement)
      if (threadTabs.some((id, index) => id !== order[index]))
        edit(tabId, paneId, binding => ({ ...binding, threadTabs }))
    },
    cycleAiThreadTab(direction) {
      const tabId = context.activeTab.value?.id
      const paneId = tabId && state.focusedPaneByTab[tabId]
      const binding = paneId ? findAiPaneNode(context.activeTab.value!, paneId)?.binding : null
      const threads = binding ? paneThreadTabs(binding) : []
      const at = threads.indexOf(binding?.threadId ?? '')
      if (!tabId || !paneId || threads.length < 2 || at < 0) return false
      const step = direction === 'next' ? 1 : threads.length - 1
      activateAiThreadTab(tabId, paneId, threads[(at + step) % threads.length]!)
      // Moves the keyboard focus to the composer or question of the thread that is now shown.
      requestPaneFocus(paneId)
      return true
    },
    newAiThreadInPane(tabId, paneId) {
      const tab = findTab(state, tabId)
      const binding = tab && findAiPaneNode(tab, paneId)?.binding
      if (!binding) return
      const { followsDefaultProvider, projectRootPath } = binding
      const { cwd = binding.cwd, label, provider } = freshFields(binding)
      const options = { followsDefaultProvider, projectRootPath }
      reuseAiPaneForThread(tabId, paneId, provider, cwd, label, options)
    },
  }
}

import { isSameFolder } from '@shared/paths.ts'
import { attempt } from '../app/attempt.ts'
import type { AiSessionHistoryEntry } from '@shared/ai/thread-summary.ts'
import type { AiThreadOpenRequest } from '@shared/contract/ai.ts'
import { LOCAL_ENV_ID, worktreeEnvId } from '@shared/project-envs.ts'
import { createAiBinding } from '@shared/workspace/pane-binding-factories.ts'
import { findWorktreeOfPath } from '@/model/git/worktree-of-path.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { resolveAiThreadEntry } from '@/model/ai/threads/thread-entries.ts'
import { isAssistantThreadPurpose } from '@/model/ai/threads/thread-purposes.ts'
import { findAiPaneForThread } from '@/model/ai/threads/find-thread-pane.ts'
import { allTabs } from '@/model/workspace/tabs/tab-lookup.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import type { AiThreadTabs } from '../workspace/panes/ai-thread-tabs.ts'
import type { TabFocus } from '../workspace/base/tab-focus.ts'
import type { ProjectResolvers } from '../workspace/base/project-resolvers.ts'
import type { PaneOpeners } from '../workspace/panes/pane-openers.ts'
import type { WorktreeEnvsSlice } from '../git/worktree-envs.ts'
import type { ProjectEnvs } from '../workspace/base/project-envs.ts'
import type { EnvSwitching } from '../workspace/projects/env-switching.ts'
import { getCurrentPaneActivation } from '../workspace/panes/pane-activation.ts'

export interface ThreadOpener {
  /**
   * Shows a thread. If a pane has the thread already, that pane gets the focus. Otherwise, the thread opens in an AI pane of the
   * thread's project, or in a new tab if there is none. After a middle click, the thread always opens in a new tab.
   */
  openAiThreadFromHistory: (
    entry: Pick<AiSessionHistoryEntry, 'id' | 'provider' | 'cwd' | 'label' | 'projectRootPath'>,
  ) => Promise<PaneAddress | null>
}

export function createThreadOpener(
  state: AppState,
  store: Pick<AiThreadTabs, 'activateAiThreadTab'> &
    Pick<TabFocus, 'activateTab' | 'focusPane'> &
    Pick<ProjectResolvers, 'getProjectForCwd'> &
    Pick<PaneOpeners, 'openPane'> &
    Pick<WorktreeEnvsSlice, 'refreshProjectEnvs'> &
    Pick<ProjectEnvs, 'getActiveEnvId'> &
    Pick<EnvSwitching, 'setActiveEnv'>,
): ThreadOpener {
  async function findEnv(cwd: string, root: string | null) {
    const project = store.getProjectForCwd(root ?? cwd)
    if (!project) return null
    if (isSameFolder(cwd, project.path)) return { projectId: project.id, envId: LOCAL_ENV_ID }
    const find = () => findWorktreeOfPath(state.git.linkedWorktrees[project.id], cwd)
    // The worktree may have been created after the list was loaded.
    if (!find()) await store.refreshProjectEnvs(project.id)
    const worktree = find()
    return worktree ? { projectId: project.id, envId: worktreeEnvId(worktree.path) } : null
  }

  return {
    async openAiThreadFromHistory({ id, provider, cwd, label, projectRootPath }) {
      const activation = getCurrentPaneActivation() ?? undefined
      // Prefers a pane of the active tab, even if the thread is only one of that pane's background threads.
      const before = state.tabs.filter(tab => tab.id === state.activeTabId)
      // If no pane of the active tab shows the thread, panes in the most recently used tabs come first.
      const recent = [...state.recentTabIds].reverse()
      const tabs = allTabs(state).toSorted((a, b) => recent.indexOf(b.id) - recent.indexOf(a.id))
      const shown = activation ? null : (findAiPaneForThread(before, id) ?? findAiPaneForThread(tabs, id))
      if (shown) {
        const { tabId, paneId, isActiveThread } = shown
        store.activateTab(tabId)
        if (!isActiveThread) store.activateAiThreadTab(tabId, paneId, id)
        store.focusPane(tabId, paneId)
        return { tabId, paneId }
      }
      const opened = await store.openPane({
        binding: createAiBinding(provider, cwd, label, id, { projectRootPath }),
        placement: { mode: 'dedicated' },
        reuse: { ai: true },
        activation,
        callerThreadId: id,
        aiProjectCwd: projectRootPath ?? cwd,
      })
      if (!opened) return null
      const { tabId, paneId } = opened
      // Panes that are opened beside the thread later should use its worktree, too. Git is asked only now: until the thread is shown,
      // what the person types would go to the former one.
      const env = opened.created ? await findEnv(cwd, projectRootPath) : null
      if (env && store.getActiveEnvId(tabId, env.projectId) !== env.envId)
        store.setActiveEnv(tabId, env.projectId, env.envId)
      return { tabId, paneId }
    },
  }
}

type Opener = { state: AppState } & Pick<ThreadOpener, 'openAiThreadFromHistory'> &
  Pick<PaneOpeners, 'openPane'> & { openRailThread: (threadId: string) => void }

async function openThreadPane(store: Opener, threadId: string): Promise<PaneAddress | null> {
  const entry = resolveAiThreadEntry(store.state, threadId)
  if (!entry) throw new Error('This thread is not known any more.')
  return store.openAiThreadFromHistory(entry)
}

/** Opens the thread in which an agent works, beside the pane from which the user has asked for it. */
export async function openRunThreadBeside(
  store: Opener & Pick<TabFocus, 'activateTab' | 'focusPane'>,
  threadId: string,
  source: PaneAddress | null,
): Promise<PaneAddress | null> {
  const entry = resolveAiThreadEntry(store.state, threadId)
  if (!entry) throw new Error('Run thread unavailable')
  if (source) {
    store.activateTab(source.tabId)
    store.focusPane(source.tabId, source.paneId)
  }
  const { cwd, label, projectRootPath, provider } = entry
  return store.openPane({
    binding: createAiBinding(provider, cwd, label, threadId, { projectRootPath }),
    callerThreadId: threadId,
    placement: { mode: 'activeTab', fallbackZone: 'right' },
    reuse: { anyOpenPane: true },
    ...(source && { source }),
  })
}

export async function openRequestedThread(
  store: Opener,
  { placement, threadId }: AiThreadOpenRequest,
): Promise<void> {
  const entry = resolveAiThreadEntry(store.state, threadId)
  if (!entry) return
  const { cwd, label, projectRootPath, provider } = entry
  const opened =
    placement === 'beside'
      ? store.openAiThreadFromHistory(entry)
      : store.openPane({
          binding: createAiBinding(provider, cwd, label, threadId, { projectRootPath }),
          placement: { mode: 'newTab' },
          callerThreadId: threadId,
        })
  await attempt(store.state, opened)
}

/**
 * Opens a thread from a link. If the link is in the assistant's column, the thread opens there if possible, otherwise in a pane.
 */
export async function openThreadInSurface(
  store: Opener,
  threadId: string,
  surface: string,
): Promise<'rail' | 'pane'> {
  const { aiSessions, aiThreadSummaries } = store.state
  const known = aiThreadSummaries[threadId] ?? aiSessions[aiThreadSessionKey(threadId)]
  if (surface === 'rail' && isAssistantThreadPurpose(known?.purpose)) {
    store.openRailThread(threadId)
    return 'rail'
  }
  await openThreadPane(store, threadId)
  return 'pane'
}

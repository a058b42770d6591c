import { paneThreadTabs, threadContextOf } from '@shared/ai/thread-tabs.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { isPathInside } from '@shared/paths.ts'
import type { ProjectEnv } from '@shared/project-envs.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import type { AiBinding } from '@shared/workspace/pane-binding-types.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { isSessionInUse, isSessionUnused } from '@/model/ai/page-session.ts'
import { beginThread, switchPaneThread, threadsAfterClose } from '@/model/ai/threads/pane-threads.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { getBindingEnvId } from '@/model/workspace/panes/pane-environments.ts'

type EnvPlace = Pick<ProjectEnv, 'id' | 'rootPath'>
export type AiLeaf = LayoutLeaf & { binding: AiBinding }
export const isAiLeaf = (leaf: LayoutLeaf): leaf is AiLeaf => leaf.binding?.kind === 'ai'

/** Returns the threads in this pane that work in the given folder or worktree. */
export function threadKeysInEnv(binding: AiBinding, envId: string, envs: readonly EnvPlace[]): string[] {
  return paneThreadTabs(binding).filter(
    id => getBindingEnvId({ ...binding, ...threadContextOf(binding, id) }, envs) === envId,
  )
}

/**
 * Decides which thread a pane shows when the tab switches to another worktree. Threads never move: the pane shows another of its
 * threads.
 */
export interface EnvAiPanes {
  /** Chooses the pane that switches to the worktree. The tab's other AI panes stay as they are. */
  findPaneFor: (leaves: readonly AiLeaf[], inUse: AiLeaf, envId: string, envs: readonly EnvPlace[]) => AiLeaf
  /** Shows the pane's latest thread in that worktree. If there is none, begins a new one. */
  enterEnv: (leaf: AiLeaf, project: Project, env: EnvPlace, envs: readonly EnvPlace[]) => LayoutLeaf
  /** Removes threads whose worktree was deleted from the pane. Threads with messages or unsent text stay. */
  leaveFolders: (
    leaf: AiLeaf,
    project: Project,
    folders: readonly string[],
    envs: readonly EnvPlace[],
  ) => LayoutLeaf
}

export function createEnvAiPanes(
  state: AppState,
  store: { preCreateFreshAiSession: (paneId: string, binding: AiBinding) => void },
): EnvAiPanes {
  const findSession = (threadId: string) => state.aiSessions[aiThreadSessionKey(threadId)]
  /** Whether the thread is empty. It was then only created by switching worktrees, and would remain as an empty tab. */
  const isUnused = (threadId: string) => isSessionUnused(findSession(threadId))
  /**
   * Whether a thread stays although its worktree was deleted. It does if it has messages or unsent text: its next prompt then
   * creates a new worktree. It also does if its session isn't loaded, because the unsent text is unknown.
   */
  const goesOn = (threadId: string) =>
    !!state.aiThreadSummaries[threadId]?.turnCount ||
    !findSession(threadId) ||
    isSessionInUse(findSession(threadId))
  function begin(leaf: AiLeaf, project: Project, cwd: string, others: readonly string[]): LayoutLeaf {
    const label = `AI · ${project.name}`
    const place = { cwd, label, projectRootPath: project.path, target: 'local' as const }
    const binding = beginThread(leaf.binding, others, findSession, place)
    store.preCreateFreshAiSession(leaf.id, binding)
    return { ...leaf, binding }
  }

  return {
    findPaneFor(leaves, inUse, envId, envs) {
      const hasOne = ({ binding }: AiLeaf) => threadKeysInEnv(binding, envId, envs).length > 0
      // The pane's thread was never used, so the pane returns to its previous thread in the other worktree.
      if (inUse.binding.threadId && isUnused(inUse.binding.threadId) && hasOne(inUse)) return inUse
      const isThere = ({ binding }: AiLeaf) => getBindingEnvId(binding, envs) === envId
      const all = [inUse, ...leaves]
      return all.find(isThere) ?? all.find(hasOne) ?? inUse
    },
    enterEnv(leaf, project, env, envs) {
      const { binding } = leaf
      const there = threadKeysInEnv(binding, env.id, envs)
      if (binding.threadId && there.includes(binding.threadId)) return leaf
      const kept = paneThreadTabs(binding).filter(id => id !== binding.threadId || !isUnused(id))
      const timeOf = (id: string) => state.aiThreadSummaries[id]?.updatedAt ?? ''
      const latest = there.reduce<string | null>(
        (best, id) => (best !== null && timeOf(best) > timeOf(id) ? best : id),
        null,
      )
      return latest
        ? { ...leaf, binding: switchPaneThread(binding, latest, findSession, kept) }
        : begin(leaf, project, env.rootPath, kept)
    },
    leaveFolders(leaf, project, folders, envs) {
      const { binding } = leaf
      const threads = paneThreadTabs(binding)
      const dead = threads.filter(
        id => !goesOn(id) && folders.some(folder => isPathInside(threadContextOf(binding, id).cwd, folder)),
      )
      if (!dead.length) return leaf
      const left = threadsAfterClose(threads, binding.threadId, dead)
      if (!left) return begin(leaf, project, project.path, [])
      // The remaining thread lost its worktree long ago, and was only opened to be read. The pane begins a new thread in the
      // project instead.
      const { cwd, projectRootPath } = threadContextOf(binding, left.threadId)
      const isOld = !!projectRootPath && !envs.some(({ rootPath }) => isPathInside(cwd, rootPath))
      if (isOld && dead.includes(binding.threadId ?? ''))
        return begin(leaf, project, project.path, left.threads)
      return { ...leaf, binding: switchPaneThread(binding, left.threadId, findSession, left.threads) }
    },
  }
}

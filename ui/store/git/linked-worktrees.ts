import type { GitLinkedWorktree, GitWorktreeMergePreview } from '@shared/contract/git.ts'
import { markRaw } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import type { SeenFiles } from '@/model/git/change-sections.ts'
import { isWorktreeLeaving, linkedWorktreeKey, worktreeMergePreviewKey } from '@/model/git/state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { TabOperations } from '../workspace/tabs/tab-operations.ts'
import { sendToGit } from './git-mutations.ts'
import type { GitStoreContext } from './git-store-context.ts'
import { untilDone } from './orders-in-turn.ts'
import { tellCommitFirst, whileCommitting } from './slow-work.ts'
import type { RepositoryReads } from './repository-reads.ts'

type MergePlace = [projectId: string, worktreePath: string, targetBranch: string]

/** With `SeenFiles`, the merge is refused if the worktree has other uncommitted changes by now. */
interface MergeOptions extends Partial<SeenFiles> {
  keepWorktree?: boolean
}
export interface WorktreeMergeResult {
  /** Whether the worktree still exists after the merge. */
  kept: boolean
  /** Why the worktree was kept, although it should have been deleted after the merge. Null if there is no reason. */
  keptFor: string | null
}

export interface LinkedWorktrees {
  getGitWorktreeMergePreview: (...place: MergePlace) => GitWorktreeMergePreview | null
  refreshGitWorktreeMergePreview: (...place: MergePlace) => Promise<GitWorktreeMergePreview | null>
  /** Merges a worktree's branch into `targetBranch`. Rejects on failure. */
  mergeGitWorktree: (
    ...merge: [...MergePlace, message: string, options?: MergeOptions]
  ) => Promise<WorktreeMergeResult>
}

/** Deletes the cached merge previews of a worktree. Call after changes there, which have outdated them. */
export function forgetMergePreviews(git: AppState['git'], projectId: string, worktreePath: string): void {
  const prefix = worktreeMergePreviewKey(projectId, worktreePath, '')
  for (const key of Object.keys(git.linkedWorktreeMergePreviews))
    if (key.startsWith(prefix)) delete git.linkedWorktreeMergePreviews[key]
}

export function createLinkedWorktrees(
  context: GitStoreContext,
  reads: Pick<
    RepositoryReads,
    'refreshGitLinkedWorktree' | 'refreshGitLinkedWorktrees' | 'refreshGitStatusAfterMutation'
  >,
  publishWorktrees: (projectId: string, worktrees: GitLinkedWorktree[]) => void,
  { closeDeletedGitWorktreeTabs }: Pick<TabOperations, 'closeDeletedGitWorktreeTabs'>,
): LinkedWorktrees {
  const { state, captureScope, fail, whileLoading } = context
  const { git } = state
  const outdatedReads = new Set<string>()

  return {
    getGitWorktreeMergePreview: (...place) =>
      git.linkedWorktreeMergePreviews[worktreeMergePreviewKey(...place)] ?? null,
    async refreshGitWorktreeMergePreview(projectId, worktreePath, targetBranch) {
      const key = worktreeMergePreviewKey(projectId, worktreePath, targetBranch)
      const scope = captureScope(projectId)
      const loading = git.loadingLinkedWorktreeMergePreviewKeys
      if (!scope || !targetBranch.trim()) return null
      if (loading.has(key)) {
        // A preview is already being read, but perhaps from before the latest change. It is read again afterwards.
        outdatedReads.add(key)
        return git.linkedWorktreeMergePreviews[key] ?? null
      }
      const request = { projectCwd: scope.path, worktreePath, targetBranch }
      const read = () =>
        invokeBackend('get_git_worktree_merge_preview', request).catch((error: unknown) => {
          if (!isWorktreeLeaving(state, projectId, worktreePath)) fail(error, { silent: true })
          return null
        })
      const preview = await whileLoading(loading, key, async () => {
        let found = await read()
        while (outdatedReads.delete(key)) found = await read()
        // The preview may be missing because the worktree was merged and deleted. The pane should know that before it shows an
        // error.
        if (!found) await reads.refreshGitLinkedWorktrees(projectId)
        return found
      })
      const isLeaving = !preview && isWorktreeLeaving(state, projectId, worktreePath)
      if (scope.isSamePlace() && !isLeaving)
        git.linkedWorktreeMergePreviews[key] = preview && markRaw(preview)
      return preview
    },
    async mergeGitWorktree(projectId, worktreePath, targetBranch, message, options = {}) {
      const { keepWorktree = false, ...seen } = options
      const scope = captureScope(projectId)
      if (!scope) throw new Error('The project is not available now.')
      const request = { projectCwd: scope.path, worktreePath, targetBranch, message, keepWorktree, ...seen }
      tellCommitFirst(scope.path)
      try {
        const place = linkedWorktreeKey(projectId, worktreePath)
        const send = () => invokeBackend('merge_git_worktree', { ...request, autoStageAll: true })
        const reply = await whileLoading(git.busyWorktreeKeys, place, async () => {
          // Queued commits in the target folder are made first, because they would block the merge.
          await untilDone(scope.path)
          return await whileCommitting(worktreePath, () => sendToGit(context, send), 'merge')
        })
        delete git.linkedWorktreeSnapshots[linkedWorktreeKey(projectId, worktreePath)]
        forgetMergePreviews(git, projectId, worktreePath)
        publishWorktrees(projectId, reply.worktrees)
        const kept = reply.worktrees.some(({ path }) => path === worktreePath)
        // The worktree's tabs are closed immediately, as their panes would read from a deleted folder. The active tab stays open,
        // because only its page knows whether the person is writing there.
        if (!kept) closeDeletedGitWorktreeTabs(worktreePath, { staysInFront: true })
        const { repoSnapshot } = reply
        const refreshed = reads.refreshGitStatusAfterMutation(projectId, { repoSnapshot, withWorktree: true })
        if (kept) {
          await refreshed
          await reads.refreshGitLinkedWorktree(projectId, worktreePath)
        }
        // Not awaited: the active tab closes when this function resolves. That must not happen seconds later, while the person
        // does something else.
        else void refreshed.catch(error => fail(error, { silent: true }))
        return { kept, keptFor: reply.kept }
      } catch (error) {
        fail(error, { silent: true })
        await reads.refreshGitLinkedWorktrees(projectId)
        await reads.refreshGitLinkedWorktree(projectId, worktreePath)
        throw error
      }
    },
  }
}

/*
 * Derives from a thread's session what was changed and whether it can be committed. The session
 * leads to two sources: the activity line of the thread while it is at rest, and the checkout it
 * works in, with its Git snapshot. The automatic refresh updates the Git state, and the counts
 * prefer the snapshot to the turn's own totals. All of it starts from the session key, so the
 * results follow when another thread is shown.
 */
import type { GitWorktreeSnapshot } from '@shared/contract/git.ts'
import { worktreeEnvLabel } from '@shared/project-envs.ts'
import { computed, type ComputedRef } from 'vue'
import { useGitPaneAutoRefresh } from '@/components/Git/useGitPaneAutoRefresh.ts'
import {
  isThreadAtWork,
  type ThreadActivityLine,
  threadActivityLine,
} from '@/model/ai/threads/thread-activity.ts'
import { gitPanelBinding, worktreeBinding } from '@/model/git/git-pane-bindings.ts'
import { findThreadCheckout, openCheckoutChanges, type ThreadCheckout } from '@/store/git/thread-checkout.ts'
import { hasRemoteControlPermission } from '@/store/mobile/remote-permissions.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface ChangeCounts {
  files: number
  additions: number
  deletions: number
}
export interface ThreadChangeActions {
  summary: ComputedRef<ThreadActivityLine | null>
  canReview: ComputedRef<boolean>
  /** Whether there are uncommitted changes in the folder where the thread works. */
  canCommit: ComputedRef<boolean>
  /**
   * Counts from the Git snapshot, or the turn's totals if the snapshot lists no files. Empty if
   * there are neither.
   */
  commitChanges: ComputedRef<ChangeCounts | null>
  commit: () => void
}

/** A file with staged and unstaged changes counts as one, with the lines of both. */
function countChanges({ staged, unstaged }: GitWorktreeSnapshot): ChangeCounts | null {
  const entries = [...staged, ...unstaged]
  const sum = (key: 'additions' | 'deletions') => entries.reduce((total, entry) => total + entry[key], 0)
  // A path with 3 added lines staged and 2 unstaged gives one file and 5 additions.
  const files = new Set(entries.map(({ path }) => path)).size
  // Null instead of zeros lets commitChanges fall back to the turn's totals.
  return files ? { files, additions: sum('additions'), deletions: sum('deletions') } : null
}

export const commitBindingOf = ({ project, worktree }: ThreadCheckout) =>
  worktree ? worktreeBinding(project, worktree, worktreeEnvLabel(worktree)) : gitPanelBinding(project)

export function useThreadChangeActions(sessionKey: () => string): ThreadChangeActions {
  const store = useVelmora()
  const session = computed(() => store.state.aiSessions[sessionKey()])
  // Don't compute this during a turn, as each streamed word would compute it again.
  const summary = computed(() =>
    session.value && !isThreadAtWork(session.value) ? threadActivityLine(session.value, 0) : null,
  )
  // Also null while a turn runs, because the summary is null then.
  const changes = computed(() => (summary.value?.finished ? summary.value.changes : null))

  const place = computed(() => (session.value ? findThreadCheckout(store, session.value) : null))
  const snapshot = computed(() => {
    if (!place.value) return null
    const { project, worktree } = place.value
    return worktree
      ? store.getGitLinkedWorktreeSnapshot(project.id, worktree.path)
      : store.getGitWorktree(project.id)
  })
  const canCommit = computed(() => {
    if (!place.value || !hasRemoteControlPermission(store.state.settings, 'allowGitMutations')) return false
    const { project, worktree } = place.value
    // Until the snapshot is there, the flag of the worktree itself decides.
    if (worktree) return snapshot.value?.summary.dirty ?? worktree.dirty
    return store.getGitRepoSnapshot(project.id)?.summary.dirty ?? false
  })
  useGitPaneAutoRefresh({
    // `identity` changes after each turn that changed files, which refreshes the Git state.
    identity: () => {
      // A known repository has an identity even without a turn, such as "/app undefined". After a
      // turn t1 with changes it is "/app t1", and it goes back when the next turn starts. A
      // project without a repository snapshot gets an identity only from such a turn.
      const { project, worktree } = place.value ?? {}
      const turnId = changes.value ? summary.value?.turnId : undefined
      const isRepository = !!worktree || (!!project && !!store.getGitRepoSnapshot(project.id))
      return session.value && (isRepository || turnId) ? `${session.value.cwd} ${turnId}` : null
    },
    cwd: () => place.value && (place.value.worktree?.path ?? place.value.project.path),
    async refresh() {
      if (!place.value) return
      const { project, worktree } = place.value
      // This fails if the worktree has just been merged or deleted, which is no error.
      if (worktree)
        await store.refreshGitLinkedWorktree(project.id, worktree.path, { rethrow: true }).catch(() => {})
      else
        await Promise.all([
          store.refreshGitProjectSummary(project.id, { silent: true }),
          store.refreshGitWorktree(project.id, { silent: true }),
        ])
    },
  })

  return {
    summary,
    canReview: computed(() => changes.value !== null),
    canCommit,
    commitChanges: computed(() => {
      const counted = snapshot.value && countChanges(snapshot.value)
      // A snapshot without files counts as null too, so the turn's totals are used then as well,
      // not only while the snapshot is missing.
      if (counted || !changes.value) return counted
      const { filesChanged: files, totalAdditions: additions, totalDeletions: deletions } = changes.value
      return { files, additions, deletions }
    }),
    commit() {
      // Makes no commit itself, but hands the checkout to openCheckoutChanges without waiting for
      // it.
      if (canCommit.value && place.value) void openCheckoutChanges(store, place.value)
    },
  }
}

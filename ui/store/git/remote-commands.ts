import type { GitExchange, GitRepoSnapshot } from '@shared/contract/git.ts'
import { watch } from 'vue'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import type { GitBranchPicker } from './branch-picker.ts'
import type { GitMutations, GitOutcome } from './git-mutations.ts'
import type { GitStoreContext } from './git-store-context.ts'
import { gitRecentCommitLimit, type RepositoryReads } from './repository-reads.ts'

type RemoteCommand = (
  projectId: string,
  options?: GitExchange & {
    silent?: boolean
    /** Marks a background fetch. It is aborted when the person starts a command for the remote. */
    unasked?: boolean
    /** The branch that the person saw. If another one is checked out by now, the command is refused. */
    branch?: string | null
    /** The worktree in which the command runs. By default, it is the project's own folder. */
    worktreePath?: string | null
  },
) => Promise<GitOutcome<GitRepoSnapshot | null>>

/** Commands that contact a remote. Only one runs at a time for each project or worktree. A second one isn't sent. */
export interface GitRemoteCommands {
  fetchGitProject: RemoteCommand
  pullGitProject: RemoteCommand
  pullGitProjectRebase: RemoteCommand
  pushGitProject: RemoteCommand
  syncGitProject: RemoteCommand
}

export function createGitRemoteCommands(
  context: GitStoreContext,
  reads: Pick<RepositoryReads, 'refreshGitLinkedWorktrees'>,
  { mutateProject }: GitMutations,
  { refreshGitBranchPicker }: Pick<GitBranchPicker, 'refreshGitBranchPicker'>,
): GitRemoteCommands {
  const { state } = context
  const { git } = state
  type Name =
    | 'fetch_git_repository'
    | 'pull_git_repository'
    | 'pull_git_repository_rebase'
    | 'push_git_repository'
    | 'sync_git_repository'
  /**
   * Projects for which a fetch runs in the background. They aren't in `loadingRemoteProjectIds`, because that would disable their
   * buttons for minutes.
   */
  const fetching = new Set<string>()
  const command =
    (name: Name, withWorktree: boolean): RemoteCommand =>
    async (projectId, { silent, unasked, branch, worktreePath, ...exchange } = {}) => {
      const limit = gitRecentCommitLimit(context)
      const request = name === 'fetch_git_repository' ? { limit, unasked } : { limit, branch, ...exchange }
      if (unasked && git.loadingRemoteProjectIds.has(projectId)) return { status: 'unsent' }
      const outcome = await mutateProject(projectId, cwd => invokeBackend(name, { cwd, ...request }), {
        busy: unasked ? fetching : worktreePath ? git.remoteWorktreeKeys : git.loadingRemoteProjectIds,
        worktreePath,
        refresh: repoSnapshot => ({ repoSnapshot, withWorktree }),
        changesFiles: withWorktree,
        silent,
      })
      // After a refused push, fetch the commits that the remote has in addition. The button then offers to sync.
      if (name === 'push_git_repository' && outcome.status === 'failed' && outcome.reason === 'pullFirst')
        void fetchGitProject(projectId, { silent: true, unasked: true })
      if (outcome.status === 'done' && outcome.value)
        await Promise.all([reads.refreshGitLinkedWorktrees(projectId), refreshGitBranchPicker(projectId)])
      return outcome
    }

  const fetchGitProject = command('fetch_git_repository', false)
  const getMinutes = () =>
    state.ready && state.settings.gitAutoFetchEnabled ? state.settings.gitAutoFetchIntervalMinutes : 0
  const listRead = () =>
    state.data.projects.flatMap(({ id }) =>
      git.repoSnapshots[id] && !state.missingProjectIds.includes(id) ? [id] : [],
    )
  function fetchUnasked(ids: readonly string[]): void {
    if (hasBackend()) for (const id of ids) void fetchGitProject(id, { silent: true, unasked: true })
  }
  let timer: ReturnType<typeof setInterval> | undefined
  watch(
    getMinutes,
    minutes => {
      clearInterval(timer)
      if (minutes >= 1) timer = setInterval(() => fetchUnasked(listRead()), minutes * 60_000)
    },
    { immediate: true },
  )
  // Work that begins right after the start would otherwise lack what colleagues have pushed since Orvo was closed.
  const fetched = new Set<string>()
  watch(
    () => (getMinutes() >= 1 ? listRead().filter(id => !fetched.has(id)) : []),
    ids => {
      for (const id of ids) fetched.add(id)
      fetchUnasked(ids)
    },
  )
  return {
    fetchGitProject,
    pullGitProject: command('pull_git_repository', true),
    pullGitProjectRebase: command('pull_git_repository_rebase', true),
    pushGitProject: command('push_git_repository', false),
    syncGitProject: command('sync_git_repository', true),
  }
}

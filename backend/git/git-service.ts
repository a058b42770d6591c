import { reasonOf, toErrorMessage } from '@shared/errors.ts'
import { prepareEnvironment } from '../environment.ts'
import type { Backend, Service } from '../service.ts'
import { findProject } from '../workspace/app-data.ts'
import { requireFolderOf } from '../workspace/project-folder.ts'
import { diskClient } from '../folders/disk-client.ts'
import { RemovalNotes } from '../folders/removal-notes.ts'
import { readSettings } from '../settings/settings-service.ts'
import { createCommitMessageDrafts } from './commit-message-drafts.ts'
import { answeredByGit } from './answered-by-git.ts'
import { commitMessagePrompt, commitMessageTarget, normalizeCommitMessage } from './commit-messages.ts'
import {
  explainExpiredLogin,
  findRefusedToken,
  type GitLogin,
  isRefused,
  mayPushAs,
} from './remote-logins.ts'
import { gitClient } from './git-client.ts'
import { noteRename, noteSwitch } from './own-switches.ts'
import { remoteStop, stopAtRemote } from './remote-stops.ts'
import type { GitTasks } from './git-tasks.ts'
import { describeChangedSince } from './changes.ts'
import { describeDevices, describeLeftBehind } from './submodules.ts'
import type { remoteChanges } from './watch/git-changes.ts'
import { LinkedWorktrees, TERMINAL_IS_USED } from './worktrees/linked-worktrees.ts'
import { type Lease, LEASE_MS } from './worktrees/worktree-leases.ts'
import { worktreeCopyHandlers } from './worktrees/worktree-copies.ts'

/** Commands that only get something from a remote. All others push. */
const READS = new Set<keyof typeof remoteChanges>([
  'fetchRepository',
  'pullRepository',
  'pullRepositoryRebase',
])

export function createGitService(
  backend: Backend,
  {
    findLogins,
    endWorktree,
    trailerIn,
    archiveThreadsIn,
    findWorkerIn,
    titleOfThread,
    stopThreadsIn,
    endIdleAgentsIn,
    stopTerminalsIn,
    isTerminalUsedIn,
    leaveWorktree,
    noteMerged,
    notePushed,
  }: {
    /** Returns the logins of the person's forge accounts that fit the remotes of a folder. */
    findLogins: (cwd: string) => Promise<GitLogin[]>
    endWorktree: (threadId: string, end: 'merged' | 'discarded') => void
    /** Returns a line that is added to every commit message in a folder, such as the id of its task. */
    trailerIn: (cwd: string) => string | null
    archiveThreadsIn: (folder: string) => void
    findWorkerIn: (folder: string) => string | null
    titleOfThread: (threadId: string) => string | null
    stopThreadsIn: (folder: string) => void
    endIdleAgentsIn: (folder: string) => Promise<void>
    stopTerminalsIn: (folder: string) => Promise<void>
    isTerminalUsedIn: (folder: string) => boolean
    leaveWorktree: (path: string, reason: 'merged' | 'deleted') => void
    /** Called after the work of a worktree was merged, even if the worktree itself is kept. */
    noteMerged: (path: string) => void
    /** Called after each push, so that the shown pull requests are read again. */
    notePushed: () => void
  },
): Service {
  const worktrees = new LinkedWorktrees(backend)
  const messages = createCommitMessageDrafts(backend)
  const messageTarget = (projectId: string, cwd: string | null) => {
    const { documents } = backend.database
    return commitMessageTarget(
      readSettings(documents),
      projectId,
      cwd ?? findProject(documents, projectId).path,
    )
  }
  async function removeWorktree(
    projectCwd: string,
    path: string,
    reason: 'merged' | 'deleted',
    isAsked: boolean,
  ) {
    const worker = findWorkerIn(path)
    const kept = worker
      ? `“${worker}” works in it`
      : reason === 'merged' && isTerminalUsedIn(path) && TERMINAL_IS_USED
    if (kept && !isAsked) return { kept, worktrees: await worktrees.list(projectCwd) }
    if (worker) stopThreadsIn(path)
    const endPrograms = () =>
      Promise.all([endIdleAgentsIn(path), ...(isAsked ? [stopTerminalsIn(path)] : [])])
    const removed = await worktrees.remove(projectCwd, path, endPrograms, !isAsked)
    if (removed.kept) return removed
    leaveWorktree(path, reason)
    await endIdleAgentsIn(path)
    if (readSettings(backend.database.documents).gitArchiveThreadsOnEnvRemoval) archiveThreadsIn(path)
    return removed
  }
  /**
   * Runs a command that calls the remote. If the remote refuses the system's own login, tries again with the tokens of the
   * person's forge accounts.
   */
  async function atRemote<N extends keyof typeof remoteChanges>(
    name: N,
    request: Parameters<GitTasks[N]>[0],
  ): Promise<Awaited<ReturnType<GitTasks[N]>>> {
    try {
      return await gitClient.run(name, request)
    } catch (error) {
      const found = isRefused(error as Error) ? await findLogins(request.cwd) : []
      const logins = READS.has(name) ? found : found.filter(login => mayPushAs(login, error as Error))
      if (!logins.length || remoteStop.getStore()?.aborted)
        throw READS.has(name) ? error : explainExpiredLogin(error, found)
      const withThem: typeof request & { logins: GitLogin[] } = { ...request, logins }
      return await gitClient.run(name, withThem).catch((refusal: unknown) => {
        throw findRefusedToken(refusal, logins) ?? refusal
      })
    }
  }
  async function afterPush<T>(pushing: Promise<T>): Promise<T> {
    const answer = await pushing
    notePushed()
    return answer
  }
  let settled: Promise<void> | undefined
  gitClient.onNews = change => backend.emit('git:worktree-changed', change)
  const watched = new Map<string, { lease: Lease; at: number }>()
  const keyOf = ({ cwd, leaseId }: Lease) => `${leaseId} ${cwd}`
  // The git process ended unexpectedly, and its watches with it. Starts them again, and reports a change because some may have
  // been missed.
  gitClient.onLost = () =>
    watched.forEach(({ at, lease }, key) => {
      // The watch wasn't renewed in time: its page closed without ending it.
      if (performance.now() - at > LEASE_MS) return void watched.delete(key)
      gitClient.run('watchWorktree', lease).then(
        () => backend.emit('git:worktree-changed', { cwd: lease.cwd, refsChanged: true }),
        () => {},
      )
    })
  return {
    handlers: {
      ...answeredByGit(),
      list_git_remotes: ({ cwd }) => gitClient.run('listRemotes', cwd),
      get_git_push_remote: async request => (await gitClient.run('readPushTarget', request))?.remote ?? null,
      async commit_git_changes(request) {
        const { behind, changed, devices } = await gitClient
          .run('commitChanges', request)
          .catch((error: unknown) => {
            if (reasonOf(error) === 'commitRefused') messages.keepRefused(request.cwd, request.message)
            throw error
          })
        messages.settle(request.cwd, request.message)
        const tellLeft = (what: string, message: string) => {
          backend.storageNotices.push({ title: `${what} was left out of the commit`, message })
          backend.emit('storage-notices:added', null)
        }
        if (behind.length) tellLeft('A submodule', describeLeftBehind(behind))
        if (devices.length) tellLeft(devices[0]!, describeDevices(devices))
        if (changed.length) tellLeft('A changing file', describeChangedSince(changed))
        return null
      },
      fetch_git_repository: request => atRemote('fetchRepository', request),
      pull_git_repository: request => atRemote('pullRepository', request),
      pull_git_repository_rebase: request => atRemote('pullRepositoryRebase', request),
      push_git_repository: request => afterPush(atRemote('pushRepository', request)),
      sync_git_repository: request => afterPush(atRemote('syncRepository', request)),
      async stop_git_remote(request) {
        // First stops what runs in this process and not in git, such as creating a pull request before its push starts.
        await stopAtRemote(request)
        return await gitClient.run('stopAtRemote', request)
      },
      checkout_git_reference: request => noteSwitch(request.cwd, gitClient.run('checkoutReference', request)),
      checkout_git_commit: request => noteSwitch(request.cwd, gitClient.run('checkoutCommit', request)),
      create_git_branch(request) {
        const made = gitClient.run('createBranch', request)
        return request.checkout ? noteSwitch(request.cwd, made) : made
      },
      rename_git_branch: request =>
        noteRename(request.cwd, request.oldName, request.newName, gitClient.run('renameBranch', request)),
      publish_git_branch: request => afterPush(atRemote('publishBranch', request)),
      delete_git_remote_branch: request => atRemote('deleteRemoteBranch', request),
      push_git_tag: request => atRemote('pushTag', request),
      delete_git_remote_tag: request => atRemote('deleteRemoteTag', request),
      would_merge_git_worktree: request =>
        gitClient.run('wouldMergeWorktree', { ...request, isWritten: true }),
      async merge_git_worktree({ keepWorktree, ...merge }) {
        const { projectCwd, worktreePath } = merge
        const threadId = worktrees.findThread(worktreePath)
        await gitClient.run('mergeWorktree', { ...merge, isWritten: true })
        worktrees.setTarget(worktreePath, merge.targetBranch)
        if (threadId) endWorktree(threadId, 'merged')
        noteMerged(worktreePath)
        // The worktree is kept when it has files that weren't merged: ignored ones, such as keys, or changes made since.
        const { kept, worktrees: left } = keepWorktree
          ? { kept: null, worktrees: await worktrees.list(projectCwd) }
          : // The merge is done, so a worktree that can't be removed is reported and not an error.
            await removeWorktree(projectCwd, worktreePath, 'merged', false).catch(async (error: unknown) => ({
              kept: toErrorMessage(error),
              worktrees: await worktrees.list(projectCwd),
            }))
        const snapshot = { cwd: projectCwd, limit: 10 }
        return { repoSnapshot: await gitClient.run('readRepoSnapshot', snapshot), worktrees: left, kept }
      },
      async init_git_repository({ projectId }) {
        const project = findProject(backend.database.documents, projectId)
        await requireFolderOf(backend.database.documents, project)
        return await gitClient.run('initRepository', { cwd: project.path })
      },
      ...messages.handlers,
      get_git_commit_message_generation_target({ projectId, cwd }) {
        try {
          return messageTarget(projectId, cwd)
        } catch {
          return null
        }
      },
      async prepare_git_commit_message_generation({ projectId, cwd }) {
        const target = messageTarget(projectId, cwd)
        const digest = await gitClient.run('readChangeDigest', { cwd: target.cwd })
        if (!digest) return null
        const trailer = trailerIn(target.cwd)
        return { ...target, prompt: commitMessagePrompt(digest), trailer, snapshot: digest.snapshot }
      },
      normalize_generated_git_commit_message: ({ raw, trailer }) => normalizeCommitMessage(raw, trailer),
      watch_git_worktree(lease) {
        // The person looks at this folder, so something is likely to start there next.
        prepareEnvironment(lease.cwd)
        watched.set(keyOf(lease), { lease, at: performance.now() })
        return gitClient.run('watchWorktree', lease)
      },
      unwatch_git_worktree(lease) {
        watched.delete(keyOf(lease))
        return gitClient.run('unwatchWorktree', lease)
      },
      ...worktreeCopyHandlers,
      list_git_worktrees({ cwd }) {
        settled ??= new RemovalNotes(backend).settleAll()
        return worktrees.list(cwd)
      },
      create_git_worktree: request => worktrees.create(request),
      set_git_worktree_name: ({ projectCwd, worktreePath, name, onlyIfUnnamed }) =>
        worktrees.rename(projectCwd, worktreePath, name, onlyIfUnnamed),
      get_git_worktree_delete_confirmation: ({ projectCwd, worktreePath }) =>
        worktrees.confirmRemoval(projectCwd, worktreePath, {
          worker: findWorkerIn(worktreePath),
          titleOfThread,
          isTerminalUsed: isTerminalUsedIn(worktreePath),
        }),
      async delete_git_worktree({ projectCwd, worktreePath, unasked = false }) {
        const threadId = worktrees.findThread(worktreePath)
        const { kept, worktrees: left } = await removeWorktree(projectCwd, worktreePath, 'deleted', !unasked)
        if (kept) throw new Error(`The worktree was changed just now: ${kept}. Delete it again if it may go.`)
        if (threadId) endWorktree(threadId, 'discarded')
        return { repoSnapshot: null, worktrees: left }
      },
    },
    close() {
      gitClient.close()
      diskClient.close()
    },
  }
}

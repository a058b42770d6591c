/*
 * Reads commit diffs, commit statistics, ref diffs and the texts of single files from the backend.
 * The first three are stored in the shared `git` state by key, next to sets of the keys that are
 * loading, so the getters answer at once while a refresh fills the state. The texts of single
 * files go to the caller and aren't kept here. Stored commit data is reused, whereas ref diffs are
 * read again at each refresh, because refs can move.
 */
import type { GitCommitDiff, GitCommitStats, GitFileTexts, GitRefDiff } from '@shared/contract/git.ts'
import { reasonOf } from '@shared/errors.ts'
import { markRaw } from 'vue'
import { gitCommitKey, gitRefDiffKey } from '@/model/git/state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { createCwdRevisionReader } from './cwd-revisions.ts'
import type { GitStoreContext } from './git-store-context.ts'
import { putLookedAt } from './diff-cache.ts'

export interface GitDiffReads {
  getGitCommitDiff: (projectId: string, sha: string) => GitCommitDiff | null
  isGitCommitDiffLoading: (projectId: string, sha: string) => boolean
  /** Loads the diff of a commit. Rejects on failure, as `refreshGitRefDiff` does, because the pane shows the error. */
  refreshGitCommitDiff: (
    projectId: string,
    sha: string,
    options?: { force?: boolean },
  ) => Promise<GitCommitDiff | null>
  loadGitCommitFileDiff: (
    projectId: string,
    sha: string,
    path: string,
    previousPath: string | null,
  ) => Promise<GitFileTexts | null>
  getGitCommitStats: (projectId: string, sha: string) => GitCommitStats | null
  isGitCommitStatsLoading: (projectId: string, sha: string) => boolean
  refreshGitCommitStats: (projectId: string, sha: string) => Promise<GitCommitStats | null>
  getGitRefDiff: (projectId: string, base: string, head: string, mergeBase: boolean) => GitRefDiff | null
  isGitRefDiffLoading: (projectId: string, base: string, head: string, mergeBase: boolean) => boolean
  refreshGitRefDiff: (
    projectId: string,
    base: string,
    head: string,
    mergeBase: boolean,
  ) => Promise<GitRefDiff | null>
  loadGitRefFileDiff: (
    projectId: string,
    baseSha: string,
    headSha: string,
    path: string,
    previousPath: string | null,
  ) => Promise<GitFileTexts | null>
  loadGitWorktreeFileDiff: (projectId: string, path: string, staged: boolean) => Promise<GitFileTexts | null>
  loadGitWorktreeFileDiffByCwd: (cwd: string, path: string, staged: boolean) => Promise<GitFileTexts | null>
}

export function createGitDiffReads(context: GitStoreContext): GitDiffReads {
  const { state, captureScope, fail, whileLoading } = context
  const { git } = state
  // One reader serves the ref diffs of all projects, so concurrent refreshes of the same refs in
  // the same place share a request.
  const refReader = createCwdRevisionReader()

  // Used for the texts of single files: a failure is passed to `fail` and becomes null, so these
  // loaders don't reject when the backend does.
  const orNull = async <T>(work: Promise<T>): Promise<T | null> =>
    work.catch((error: unknown) => {
      fail(error, { silent: reasonOf(error) === 'untrusted' })
      return null
    })
  // Looks up the project's folder at the time of the call. Without one, `ask` isn't run and the
  // result is null.
  const inProject = async <T>(projectId: string, ask: (cwd: string) => Promise<T>): Promise<T | null> => {
    const cwd = captureScope(projectId)?.path
    return cwd ? await orNull(ask(cwd)) : null
  }
  const loadGitWorktreeFileDiffByCwd = (cwd: string, path: string, staged: boolean) =>
    orNull(invokeBackend('get_git_worktree_file_diff', { cwd, path, staged }))

  return {
    getGitCommitDiff: (projectId, sha) => git.commitDiffs[gitCommitKey(projectId, sha)] ?? null,
    isGitCommitDiffLoading: (projectId, sha) => git.loadingCommitDiffKeys.has(gitCommitKey(projectId, sha)),
    async refreshGitCommitDiff(projectId, sha, { force = false } = {}) {
      const key = gitCommitKey(projectId, sha)
      const scope = captureScope(projectId)
      if (!scope) {
        // A diff stored earlier goes too, so the getter doesn't return it for a project that has
        // no scope.
        delete git.commitDiffs[key]
        return null
      }
      const known = git.commitDiffs[key]
      // A stored diff can be reused because a sha fixes the content of its commit. If the first
      // load is still running, a second call without `force` doesn't wait for it: it gets null at
      // once, and the diff appears in the state later.
      if (!force && (known || git.loadingCommitDiffKeys.has(key))) return known ?? null
      const diff = await whileLoading(git.loadingCommitDiffKeys, key, () =>
        invokeBackend('get_git_commit_diff', { cwd: scope.path, sha }),
      )
      // If the scope no longer matches after the load, the caller still gets the diff, but the
      // state doesn't. `markRaw` keeps Vue from making a large diff deeply reactive.
      if (diff && scope.isSamePlace()) putLookedAt(git.commitDiffs, key, markRaw(diff))
      return diff
    },
    loadGitCommitFileDiff: (projectId, sha, path, previousPath) =>
      inProject(projectId, cwd =>
        invokeBackend('get_git_commit_file_diff', { cwd, sha, path, previousPath }),
      ),
    getGitCommitStats: (projectId, sha) => git.commitStats[gitCommitKey(projectId, sha)] ?? null,
    isGitCommitStatsLoading: (projectId, sha) => git.loadingCommitStatKeys.has(gitCommitKey(projectId, sha)),
    async refreshGitCommitStats(projectId, sha) {
      const key = gitCommitKey(projectId, sha)
      const scope = captureScope(projectId)
      const known = git.commitStats[key]
      // Unlike a diff, statistics stored earlier are kept and returned even if the project has no
      // scope.
      if (!scope || known || git.loadingCommitStatKeys.has(key)) return known ?? null
      return await whileLoading(git.loadingCommitStatKeys, key, async () => {
        try {
          return (git.commitStats[key] = await invokeBackend('get_git_commit_stats', {
            cwd: scope.path,
            sha,
          }))
        } catch (error) {
          // The failure is only logged, and nothing is stored under the key, so a later call tries
          // again.
          console.warn('[git] commit stats lookup failed', error)
          return null
        }
      })
    },
    getGitRefDiff: (...refs) => git.refDiffs[gitRefDiffKey(...refs)] ?? null,
    isGitRefDiffLoading: (...refs) => git.loadingRefDiffKeys.has(gitRefDiffKey(...refs)),
    async refreshGitRefDiff(projectId, base, head, mergeBase) {
      const key = gitRefDiffKey(projectId, base, head, mergeBase)
      const scope = captureScope(projectId)
      if (!scope) return null
      const request = { cwd: scope.path, base, head, mergeBase }
      // The loading mark is put around the whole run, so it also covers the repeated read after a
      // change in the folder.
      const outcome = await whileLoading(git.loadingRefDiffKeys, key, () =>
        refReader.run([scope.key, base, head, mergeBase], scope.path, {
          read: () => invokeBackend('get_git_ref_diff', request),
          // The diff is stored here and not after the run, because the reader skips `publish` for
          // an outdated result. A null result is stored as well and replaces an earlier diff.
          publish: diff => {
            if (scope.isSamePlace()) git.refDiffs[key] = diff && markRaw(diff)
          },
        }),
      )
      // A superseded read gives null even if the state holds a diff for these refs. A current one
      // returns what the state holds, which can be an earlier diff or null if the scope no longer
      // matched and nothing was stored.
      return outcome.status === 'current' ? (git.refDiffs[key] ?? null) : null
    },
    loadGitRefFileDiff: (projectId, baseSha, headSha, path, previousPath) =>
      inProject(projectId, cwd =>
        invokeBackend('get_git_ref_file_diff', { cwd, baseSha, headSha, path, previousPath }),
      ),
    loadGitWorktreeFileDiff: (projectId, path, staged) => {
      const scope = captureScope(projectId)
      return scope ? loadGitWorktreeFileDiffByCwd(scope.path, path, staged) : Promise.resolve(null)
    },
    loadGitWorktreeFileDiffByCwd,
  }
}

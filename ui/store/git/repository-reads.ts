import type {
  GitBranch,
  GitCommitGraph,
  GitGraphBranchMode,
  GitLinkedWorktree,
  GitRepoSnapshot,
  GitWorktreeSnapshot,
} from '@shared/contract/git.ts'
import { reasonOf, toFailure } from '@shared/errors.ts'
import { markRaw, toRaw } from 'vue'
import { findWorktreeOfPath } from '@/model/git/worktree-of-path.ts'
import { defaultDialogSlots } from '@/model/git/dialog-slots.ts'
import {
  defaultBranchPicker,
  gitCommitGraphKey,
  isWorktreeLeaving,
  linkedWorktreeKey,
} from '@/model/git/state.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import type { ReadRequest } from '../app/superseding-reader.ts'
import { refreshActiveGitResources } from './active-resources.ts'
import { createCwdRevisionReader, markGitWorktreeChanged } from './cwd-revisions.ts'
import type { GitReadScope, GitStoreContext } from './git-store-context.ts'

export const GRAPH_LIMIT = 300

export interface RefreshGitProjectOptions {
  withWorktree?: boolean
  includeCommits?: boolean
  includeBranches?: boolean
  includeWorktrees?: boolean
  silent?: boolean
}
export interface RefreshAfterMutation {
  repoSnapshot?: GitRepoSnapshot | null
  withWorktree?: boolean
  silent?: boolean
}

export interface RepositoryReads {
  getGitRepoSnapshot: (projectId: string) => GitRepoSnapshot | null
  getGitWorktree: (projectId: string) => GitWorktreeSnapshot | null
  getGitLinkedWorktrees: (projectId: string) => GitLinkedWorktree[]
  getGitLinkedWorktreeForPath: (path: string) => { projectId: string; worktree: GitLinkedWorktree } | null
  getGitLinkedWorktreeSnapshot: (projectId: string, path: string) => GitWorktreeSnapshot | null
  getGitCommitGraph: (
    projectId: string,
    mode: GitGraphBranchMode,
    refs: readonly string[],
  ) => GitCommitGraph | null
  isGitCommitGraphLoading: (projectId: string, mode: GitGraphBranchMode, refs: readonly string[]) => boolean
  refreshGitProject: (
    projectId: string,
    options?: RefreshGitProjectOptions,
  ) => Promise<GitRepoSnapshot | null>
  refreshGitProjectSummary: (
    projectId: string,
    options?: { silent?: boolean },
  ) => Promise<GitRepoSnapshot | null>
  refreshAllGitProjects: (options?: RefreshGitProjectOptions) => Promise<void>
  refreshGitWorktree: (
    projectId: string,
    options?: { silent?: boolean },
  ) => Promise<GitWorktreeSnapshot | null>
  refreshGitLinkedWorktrees: (
    projectId: string,
    options?: { rethrow?: boolean; silent?: boolean },
  ) => Promise<GitLinkedWorktree[]>
  refreshGitLinkedWorktreeSummary: (projectId: string, worktreePath: string) => Promise<void>
  refreshGitLinkedWorktree: (
    projectId: string,
    worktreePath: string,
    options?: { rethrow?: boolean },
  ) => Promise<GitWorktreeSnapshot | null>
  /** Loads the graph of commits. Rejects on failure. */
  refreshGitCommitGraph: (
    projectId: string,
    mode: GitGraphBranchMode,
    refs: readonly string[],
  ) => Promise<GitCommitGraph | null>
  /**
   * `prepareGitChanges` and `prepareGitCommitGraph` load what a pane will need, before the pane is mounted. The pane shows their
   * errors.
   */
  prepareGitChanges: (projectId: string, cwd: string) => void
  prepareGitCommitGraph: (projectId: string, mode: GitGraphBranchMode, refs: readonly string[]) => void
  listGitBranches: (cwd: string) => Promise<GitBranch[]>
  invalidateGitProjectReads: (projectId: string) => void
  /** Call after a git command of this page. Refreshes the project's data, and ignores reads that began before. */
  refreshGitStatusAfterMutation: (
    projectId: string,
    options?: RefreshAfterMutation,
  ) => Promise<GitRepoSnapshot | null>
  forgetGitProject: (projectId: string) => void
}

/** Returns the previous object if both have the same content, so that nothing is rendered again. */
function keepIfUnchanged<T>(previous: T, next: T): T {
  return previous && JSON.stringify(previous) === JSON.stringify(next) ? toRaw(previous) : next
}

export const gitRecentCommitLimit = ({ state }: Pick<GitStoreContext, 'state'>): number =>
  Math.max(1, Math.round(state.settings.gitMaxRecentCommits) || 1)

export function createRepositoryReads(
  context: GitStoreContext,
  publishWorktrees: (projectId: string, worktrees: GitLinkedWorktree[]) => void,
): RepositoryReads {
  const { state, store, captureScope, whileLoading, invalidateGitProjectReads } = context
  const { git } = state
  const reader = createCwdRevisionReader()
  // Without the person's trust, a question stands in place of the repository's data. That is no error.
  const fail: typeof context.fail = (error, options) => {
    if (reasonOf(error) !== 'untrusted') context.fail(error, options)
  }

  /**
   * Runs a request for a project's git data, and stores the result if it is still valid. Each git command returns the state of
   * the repository, so that state is ignored if it was requested before the command ended. With `outlastsCommands`, the data
   * stays valid: a fetch changes no files, and commands that do cause the request to be repeated.
   */
  async function read<T>(
    scope: GitReadScope,
    kind: readonly unknown[],
    cwd: string,
    { read: ask, publish }: Required<Pick<ReadRequest<T>, 'read' | 'publish'>>,
    { outlastsCommands = false } = {},
  ): Promise<T | undefined> {
    const isWanted = outlastsCommands ? scope.isSamePlace : scope.current
    const request = { read: ask, publish: (value: T) => isWanted() && publish(value) }
    const outcome = await reader.run<T>([outlastsCommands ? scope.placeKey : scope.key, kind], cwd, request)
    return outcome.status === 'current' && isWanted() ? outcome.value : undefined
  }

  function failRead(projectId: string, error: unknown, silent?: boolean): null {
    const failure = toFailure(error)
    git.readFailures[projectId] = failure
    if (failure.reason === 'untrusted') delete git.repoSnapshots[projectId]
    fail(error, { silent })
    return null
  }
  function publishSnapshot(projectId: string, snapshot: GitRepoSnapshot | null): void {
    const previous = git.repoSnapshots[projectId] ?? null
    delete git.readFailures[projectId]
    git.repoSnapshots[projectId] = keepIfUnchanged(previous, snapshot && markRaw(snapshot))
    if (snapshot) return
    git.worktrees[projectId] = null
    if (git.linkedWorktrees[projectId]?.length) publishWorktrees(projectId, [])
    else git.linkedWorktrees[projectId] ??= []
  }

  async function refreshGitProject(
    projectId: string,
    options: RefreshGitProjectOptions = {},
  ): Promise<GitRepoSnapshot | null> {
    const { withWorktree, includeCommits = true, includeBranches = true, includeWorktrees = true } = options
    const scope = captureScope(projectId)
    if (!scope) {
      if (!store.getProjectById(projectId)) forgetGitProject(projectId)
      return null
    }
    const limit = gitRecentCommitLimit(context)
    const left = {
      ...(!includeCommits && { includeCommits: false as const }),
      ...(!includeBranches && { includeBranches: false as const }),
    }
    const publish = (reply: GitRepoSnapshot | null) => {
      const previous = git.repoSnapshots[projectId]
      if (!reply) return publishSnapshot(projectId, null)
      const snapshot = { ...reply }
      if (!includeCommits) snapshot.recentCommits = previous?.recentCommits ?? []
      if (!includeBranches) {
        delete snapshot.branches
        if (previous?.branches) snapshot.branches = previous.branches
      }
      publishSnapshot(projectId, snapshot)
    }
    try {
      return await whileLoading(git.loadingProjectIds, projectId, async () => {
        const reply = await read(scope, ['repo', limit, includeCommits, includeBranches], scope.path, {
          read: () => invokeBackend('get_git_repo_snapshot', { cwd: scope.path, limit, ...left }),
          publish,
        })
        if (reply)
          await Promise.all([
            withWorktree && refreshGitWorktree(projectId, { silent: options.silent }),
            includeWorktrees && refreshGitLinkedWorktrees(projectId, { silent: options.silent }),
          ])
        return git.repoSnapshots[projectId] ?? null
      })
    } catch (error) {
      return failRead(projectId, error, options.silent)
    }
  }

  async function refreshGitWorktree(
    projectId: string,
    { silent = false } = {},
  ): Promise<GitWorktreeSnapshot | null> {
    const scope = captureScope(projectId)
    if (!scope) return null
    try {
      const reply = await whileLoading(git.loadingWorktreeProjectIds, projectId, () =>
        read(
          scope,
          ['worktree'],
          scope.path,
          {
            read: () => invokeBackend('get_git_worktree', { cwd: scope.path }),
            publish(worktree) {
              delete git.readFailures[projectId]
              git.worktrees[projectId] = worktree && markRaw(worktree)
            },
          },
          { outlastsCommands: true },
        ),
      )
      return reply ?? git.worktrees[projectId] ?? null
    } catch (error) {
      return failRead(projectId, error, silent)
    }
  }

  async function refreshGitLinkedWorktrees(
    projectId: string,
    { rethrow = false, silent = false } = {},
  ): Promise<GitLinkedWorktree[]> {
    const stored = () => git.linkedWorktrees[projectId] ?? []
    const scope = captureScope(projectId)
    if (!scope) return []
    try {
      const reply = await read(
        scope,
        ['linked-worktrees'],
        scope.path,
        {
          read: () => invokeBackend('list_git_worktrees', { cwd: scope.path }),
          publish: worktrees => {
            const previous = git.linkedWorktrees[projectId]
            if (!previous || keepIfUnchanged(previous, worktrees) === worktrees)
              publishWorktrees(projectId, worktrees)
          },
        },
        { outlastsCommands: true },
      )
      return reply ?? stored()
    } catch (error) {
      fail(error, { silent: silent || rethrow })
      if (rethrow) throw error
      return stored()
    }
  }

  /**
   * Whether a worktree that can't be read was deleted, for example because a finished task has merged it. The list of worktrees
   * may be outdated, so the reason of the error counts, too.
   */
  async function hasLeft(projectId: string, worktreePath: string, error: unknown): Promise<boolean> {
    const isLeaving = () => isWorktreeLeaving(state, projectId, worktreePath)
    if (!isLeaving()) await refreshGitLinkedWorktrees(projectId, { silent: true })
    return isLeaving() || reasonOf(error) === 'folderGone'
  }
  async function failLinkedRead(
    projectId: string,
    worktreePath: string,
    error: unknown,
    silent?: boolean,
  ): Promise<void> {
    if (reasonOf(error) === 'untrusted') git.readFailures[worktreePath] = toFailure(error)
    if (!(await hasLeft(projectId, worktreePath, error))) fail(error, { silent })
  }

  async function refreshGitLinkedWorktree(
    projectId: string,
    worktreePath: string,
    { rethrow = false } = {},
  ): Promise<GitWorktreeSnapshot | null> {
    const key = linkedWorktreeKey(projectId, worktreePath)
    const stored = () => git.linkedWorktreeSnapshots[key] ?? null
    const scope = captureScope(projectId)
    if (!scope) return null
    try {
      const reply = await whileLoading(git.loadingLinkedWorktreeKeys, key, () =>
        read(
          scope,
          ['linked-worktree', worktreePath],
          worktreePath,
          {
            read: () => invokeBackend('get_git_worktree', { cwd: worktreePath }),
            publish(worktree) {
              delete git.readFailures[worktreePath]
              git.linkedWorktreeSnapshots[key] = worktree && markRaw(worktree)
            },
          },
          { outlastsCommands: true },
        ),
      )
      return reply ?? stored()
    } catch (error) {
      await failLinkedRead(projectId, worktreePath, error, rethrow)
      if (rethrow) throw error
      return null
    }
  }
  async function refreshGitCommitGraph(
    projectId: string,
    mode: GitGraphBranchMode,
    refs: readonly string[],
  ): Promise<GitCommitGraph | null> {
    const key = gitCommitGraphKey(projectId, mode, refs)
    const scope = captureScope(projectId)
    if (!scope) return null
    const branchRefs = [...refs]
    const reply = await whileLoading(git.loadingCommitGraphKeys, key, () =>
      read(
        scope,
        ['graph', mode, branchRefs],
        scope.path,
        {
          read: () =>
            invokeBackend('get_git_commit_graph', { cwd: scope.path, mode, branchRefs, limit: GRAPH_LIMIT }),
          publish: graph => (git.commitGraphs[key] = markRaw(graph)),
        },
        { outlastsCommands: true },
      ),
    )
    return reply ?? git.commitGraphs[key] ?? null
  }

  function forgetGitProject(projectId: string): void {
    invalidateGitProjectReads(projectId)
    const byProject = [
      git.readFailures,
      git.repoSnapshots,
      git.worktrees,
      git.linkedWorktrees,
      git.stashes,
      git.checkouts,
    ]
    for (const records of byProject) delete records[projectId]
    if (git.branchPicker.projectId === projectId) git.branchPicker = defaultBranchPicker()
    for (const slot of ['stashDialog', 'stashPalette'] as const)
      if (git[slot].projectId === projectId) Object.assign(git[slot], defaultDialogSlots()[slot])
    const prefix = `${projectId}:`
    const byKey = [
      git.commitDiffs,
      git.commitStats,
      git.commitGraphs,
      git.linkedWorktreeSnapshots,
      git.linkedWorktreeMergePreviews,
    ]
    for (const records of byKey)
      for (const key of Object.keys(records)) if (key.startsWith(prefix)) delete records[key]
  }

  return {
    getGitRepoSnapshot: projectId => git.repoSnapshots[projectId] ?? null,
    getGitWorktree: projectId => git.worktrees[projectId] ?? null,
    getGitLinkedWorktrees: projectId => git.linkedWorktrees[projectId] ?? [],
    getGitLinkedWorktreeForPath(path) {
      for (const [projectId, worktrees] of Object.entries(git.linkedWorktrees)) {
        const worktree = findWorktreeOfPath(worktrees, path)
        if (worktree) return { projectId, worktree }
      }
      return null
    },
    getGitLinkedWorktreeSnapshot: (projectId, path) =>
      git.linkedWorktreeSnapshots[linkedWorktreeKey(projectId, path)] ?? null,
    getGitCommitGraph: (...graph) => git.commitGraphs[gitCommitGraphKey(...graph)] ?? null,
    isGitCommitGraphLoading: (...graph) => git.loadingCommitGraphKeys.has(gitCommitGraphKey(...graph)),
    refreshGitProject,
    refreshGitProjectSummary: (projectId, { silent } = {}) =>
      refreshGitProject(projectId, {
        silent,
        includeCommits: false,
        includeBranches: false,
        includeWorktrees: false,
      }),
    async refreshAllGitProjects(options) {
      await Promise.all(state.data.projects.map(({ id }) => refreshGitProject(id, options)))
    },
    refreshGitWorktree,
    refreshGitLinkedWorktrees,
    async refreshGitLinkedWorktreeSummary(projectId, worktreePath) {
      const scope = captureScope(projectId)
      if (!scope) return
      let isSwitched = false
      try {
        await read(scope, ['linked-summary', worktreePath], worktreePath, {
          read: () => invokeBackend('get_git_status', { cwd: worktreePath }),
          publish: status => {
            const worktree = git.linkedWorktrees[projectId]?.find(({ path }) => path === worktreePath)
            if (!status || !worktree) return
            worktree.dirty = status.dirty
            // Without a branch, the status names the commit.
            const shown = worktree.branch ?? worktree.headSha?.slice(0, status.branch.length)
            isSwitched = shown !== status.branch
          },
        })
        // The branch says which pull request and which target belong to the worktree, so all of that is read again.
        if (isSwitched) await refreshGitLinkedWorktrees(projectId)
      } catch (error) {
        await failLinkedRead(projectId, worktreePath, error)
      }
    },
    refreshGitLinkedWorktree,
    refreshGitCommitGraph,
    prepareGitChanges(projectId, cwd) {
      if (cwd === store.getProjectById(projectId)?.path) void refreshGitWorktree(projectId, { silent: true })
      else void refreshGitLinkedWorktree(projectId, cwd, { rethrow: true }).catch(() => {})
    },
    prepareGitCommitGraph: (projectId, mode, refs) =>
      void refreshGitCommitGraph(projectId, mode, refs).catch(() => {}),
    async listGitBranches(cwd) {
      if (!hasBackend()) return []
      return await invokeBackend('list_git_branches', { cwd }).catch((error: unknown) => {
        fail(error)
        return []
      })
    },
    invalidateGitProjectReads,
    async refreshGitStatusAfterMutation(projectId, options = {}) {
      const { repoSnapshot, withWorktree = false, silent } = options
      const path = store.getProjectById(projectId)?.path
      if (path && withWorktree) markGitWorktreeChanged(path)
      invalidateGitProjectReads(projectId)
      if (repoSnapshot === undefined) return await refreshGitProject(projectId, { withWorktree, silent })
      publishSnapshot(projectId, repoSnapshot)
      if (repoSnapshot && withWorktree) await refreshGitWorktree(projectId, { silent })
      return repoSnapshot
    },
    forgetGitProject,
  }
}

/**
 * How many repositories are read at the same time after the start. With a hundred repositories, more would block everything else.
 */
const STARTING_READS = 3

/** Loads the git data at startup: first what is visible, then the state of every project, for which the start doesn't wait. */
export function createGitStart(reads: RepositoryReads, { state }: GitStoreContext): () => Promise<void> {
  let isStarted = false
  return async () => {
    if (!hasBackend()) return
    await refreshActiveGitResources()
    if (isStarted) return
    isStarted = true
    const there = state.data.projects.filter(({ id }) => !state.missingProjectIds.includes(id)).values()
    const readInTurn = async () => {
      for (const { id } of there) await reads.refreshGitProjectSummary(id, { silent: true })
    }
    for (let n = 0; n < STARTING_READS; n++) void readInTurn()
  }
}

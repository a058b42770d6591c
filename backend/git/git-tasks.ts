import { runAlone, whenStill } from './alone.ts'
import { readBlame } from './reads/blame.ts'
import { readBranchDigest, readChangeDigest } from './watch/change-digest.ts'
import {
  applySplit,
  captureStaged,
  catchUpIndex,
  findCreatedCommits,
  undoSplit,
} from './commit-split/apply-split.ts'
import { checkSplit } from './commit-split/check-split.ts'
import { holdCaptured } from './commit-split/held-states.ts'
import { captureChanges, readSplitChanges, readSplitPatch } from './commit-split/split-changes.ts'
import { cloneRepository } from './clone-repository.ts'
import { readCommitGraph } from './reads/commit-graph.ts'
import { readCommitDiff, readCommitStats, readPatch, readRefDiff } from './reads/diffs.ts'
import { copyUntracked, previewCopies } from './worktrees/copy-untracked.ts'
import { readFileHistory } from './reads/file-history.ts'
import { readCommitFile, readRefFile, readWorktreeFile } from './reads/file-texts.ts'
import { gitChanges, refChanges, remoteChanges } from './watch/git-changes.ts'
import { describeDetachedCommits } from './branches.ts'
import { foreseeChange } from './foresee.ts'
import { hasCommit, readHead } from './repository.ts'
import { readOrigin } from './repository-origin.ts'
import { listBranches, listStashes, listTags } from './refs.ts'
import { type ReadRepoSnapshot, readRepoSnapshot } from './watch/repo-snapshot.ts'
import {
  branchFromFolder,
  branchFromWorktree,
  commitFiles,
  hasWorkOf,
  migrateWorktree,
  pushTaskBranch,
  readTaskWork,
} from './finished-work.ts'
import { type GitLogin, withLogins } from './remote-logins.ts'
import { setPushRemote } from './push.ts'
import { readPushTarget } from './push-target.ts'
import { listRemotes, readMainRemote } from './remote-names.ts'
import { stopAtRemote, whileStoppable } from './remote-stops.ts'
import { listTrackedFiles } from './reads/tracked-files.ts'
import { describeUnpublished } from './unpublished.ts'
import { searchFiles } from './reads/search-files.ts'
import { hasArrived, noteArrived } from './worktrees/arrival.ts'
import { hasWorkLeft } from './worktrees/brought-work.ts'
import { readStatus, readWorktree } from './worktrees/worktree-changes.ts'
import { type Lease, type WorktreeChange, WorktreeLeases } from './worktrees/worktree-leases.ts'
import {
  mergeWorktree,
  previewWorktreeMerge,
  type WorktreeMerge,
  wouldMergeWorktree,
} from './worktrees/worktree-merge.ts'
import { leaveArrivedCommits, renewWorktree } from './worktrees/renew-worktree.ts'
import { findStarts, findWorkPlace, restoreWorktree } from './worktrees/restore-worktree.ts'
import {
  addWorktree,
  bringBranchHere,
  findGoneTargets,
  findWorktreesBehind,
  isDirty,
  listWorktrees,
  repairWorktrees,
} from './worktrees/worktrees.ts'

type Changes = typeof gitChanges

/** Wraps tasks that change a repository, so that those in the same checkout run one after the other. */
function aloneInRepository(changes: Changes): Changes {
  const entries = Object.entries(changes).map(([name, change]) => [
    name,
    (request: { cwd: string }) => runAlone(request.cwd, async () => change(request as never)),
  ])
  return Object.fromEntries(entries) as Changes
}

/** Wraps tasks that call remotes. They use the logins that come with the request, and can be stopped by naming their folder. */
function withGivenLogins(changes: typeof remoteChanges): typeof remoteChanges {
  const entries = Object.entries(changes).map(([name, change]) => [
    name,
    ({ logins = [], ...request }: { cwd: string; logins?: GitLogin[] }) =>
      whileStoppable(request.cwd, () => withLogins(logins, async () => change(request as never))),
  ])
  return Object.fromEntries(entries) as typeof remoteChanges
}

const inProject =
  <R extends { projectCwd: string; worktreePath?: string }, T>(change: (request: R) => Promise<T>) =>
  (request: R): Promise<T> =>
    runAlone([request.projectCwd, request.worktreePath ?? request.projectCwd], () => change(request))

const alone =
  <R extends { cwd: string }, T>(change: (request: R) => Promise<T>) =>
  (request: R): Promise<T> =>
    runAlone(request.cwd, () => change(request))

/** All tasks of the git process. Arguments and results are sent as JSON. */
export function createGitTasks(report: (change: WorktreeChange) => void) {
  const leases = new WorktreeLeases(report)
  const whileReading = <T>(cwd: string, read: () => Promise<T>) =>
    leases.whileReading(cwd, async () => {
      await whenStill(cwd)
      return await read()
    })
  return {
    ...aloneInRepository(gitChanges),
    ...refChanges,
    ...withGivenLogins(remoteChanges),
    addWorktree,
    restoreWorktree: alone(restoreWorktree),
    applySplit: alone(applySplit),
    branchFromFolder,
    branchFromWorktree,
    bringBranchHere,
    commitFiles: alone(commitFiles),
    captureChanges: alone(captureChanges),
    captureStaged: alone(captureStaged),
    describeDetachedCommits,
    checkSplit,
    cloneRepository: (request: Parameters<typeof cloneRepository>[0]) =>
      whileStoppable(request.url, () => cloneRepository(request)),
    copyUntracked,
    describeUnpublished,
    hasArrived,
    hasCommit,
    hasWorkLeft,
    hasWorkOf,
    isDirty,
    findStarts,
    findWorkPlace,
    noteArrived,
    listBranches,
    listRemotes,
    readMainRemote,
    readPushTarget,
    setPushRemote,
    listStashes,
    listTags,
    listTrackedFiles,
    findGoneTargets,
    findWorktreesBehind,
    foreseeChange,
    listWorktrees,
    mergeWorktree: inProject(mergeWorktree),
    migrateWorktree: inProject(migrateWorktree),
    pushTaskBranch,
    leaveArrivedCommits: alone(leaveArrivedCommits),
    renewWorktree: alone(renewWorktree),
    repairWorktrees,
    previewCopies,
    previewWorktreeMerge: (request: WorktreeMerge) => previewWorktreeMerge(request),
    readBlame,
    readBranchDigest,
    readChangeDigest,
    readCommitDiff,
    readCommitFile,
    readCommitGraph,
    readCommitStats,
    readFileHistory,
    readHead,
    readOrigin,
    readPatch,
    readRefDiff,
    readRefFile,
    catchUpIndex,
    findCreatedCommits,
    holdCaptured,
    readSplitChanges,
    readSplitPatch,
    undoSplit: alone(undoSplit),
    readRepoSnapshot: (request: ReadRepoSnapshot) =>
      whileReading(request.cwd, () => readRepoSnapshot(request)),
    readStatus,
    readTaskWork,
    readWorktree: ({ cwd }: { cwd: string }) => whileReading(cwd, () => readWorktree({ cwd })),
    readWorktreeFile,
    searchFiles,
    stopAtRemote,
    unwatchWorktree: (lease: Lease) => leases.remove(lease),
    watchWorktree: (lease: Lease) => leases.add(lease),
    wouldMergeWorktree,
  }
}

export type GitTasks = ReturnType<typeof createGitTasks>

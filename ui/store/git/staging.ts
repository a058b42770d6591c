/*
 * Sends the commands that stage, unstage or discard changes and puts the snapshots they return
 * into the shared git state. Small factories bind each backend command to one of two runners:
 * `inProject` for the project's own folder and `inWorktree` for a linked worktree. A runner first
 * hurries the stop button of a commit that may be in the way, then awaits the command, stores the
 * new snapshot and refreshes the data that depends on it. If the command fails, the runner reports
 * the error, reloads the files and resolves to false.
 */
import type { GitHunk, GitWorktreeSnapshot } from '@shared/contract/git.ts'
import { markRaw } from 'vue'
import type { SeenFiles } from '@/model/git/change-sections.ts'
import { linkedWorktreeKey } from '@/model/git/state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { markGitWorktreeChanged } from './cwd-revisions.ts'
import type { GitStoreContext } from './git-store-context.ts'
import { forgetMergePreviews } from './linked-worktrees.ts'
import { tellCommitFirst } from './slow-work.ts'
import type { RepositoryReads } from './repository-reads.ts'

type PathCommand = 'stage_git_path' | 'unstage_git_path' | 'revert_git_path'
type AllCommand = 'stage_all_git_changes' | 'unstage_all_git_changes' | 'revert_all_git_changes'
/**
 * Completes the failure messages, such as "Could not stage src/a.ts". Both runners pass the same
 * text to `fail` and `forgetFailure`, so a later success refers to the very message that the
 * failure used.
 */
const VERBS: Record<PathCommand | AllCommand, string> = {
  stage_git_path: 'stage',
  stage_all_git_changes: 'stage',
  unstage_git_path: 'unstage',
  unstage_all_git_changes: 'unstage',
  revert_git_path: 'discard',
  revert_all_git_changes: 'discard',
}
/** Files as the person saw them. Later changes by an agent aren't staged or discarded. */
type Seen = Partial<SeenFiles>
type InProject = (projectId: string, seen?: Seen) => Promise<boolean>
type PathInProject = (projectId: string, path: string, seen?: Seen) => Promise<boolean>
type InWorktree = (projectId: string, cwd: string, seen?: Seen) => Promise<boolean>
type PathInWorktree = (projectId: string, cwd: string, path: string, seen?: Seen) => Promise<boolean>

/**
 * Operations that stage, unstage or discard changes. Each resolves to whether it succeeded. A path names a file, or a folder with
 * all its files.
 */
export interface GitStaging {
  stageGitPath: PathInProject
  unstageGitPath: PathInProject
  revertGitPath: PathInProject
  stageAllGitChanges: InProject
  unstageAllGitChanges: InProject
  revertAllGitChanges: InProject
  stageGitPathByCwd: PathInWorktree
  unstageGitPathByCwd: PathInWorktree
  revertGitPathByCwd: PathInWorktree
  stageAllGitChangesByCwd: InWorktree
  unstageAllGitChangesByCwd: InWorktree
  revertAllGitChangesByCwd: InWorktree
  /** Stages or unstages a part of a file. If `worktreePath` is null, the file is in the project's own folder. */
  toggleGitHunkStaged: (
    projectId: string,
    worktreePath: string | null,
    change: { path: string; staged: boolean; hunk: GitHunk },
  ) => Promise<boolean>
}

export function createGitStaging(
  context: GitStoreContext,
  reads: Pick<
    RepositoryReads,
    | 'refreshGitLinkedWorktree'
    | 'refreshGitLinkedWorktrees'
    | 'refreshGitProjectSummary'
    | 'refreshGitWorktree'
  >,
): GitStaging {
  const { state, fail, forgetFailure, invalidateGitProjectReads } = context
  const { git } = state

  // Runs a change in the project's own folder. `what` is the rest of the sentence "Could not …".
  // Resolves to false without a message if the project is unknown.
  async function inProject(
    projectId: string,
    what: string,
    change: (cwd: string) => Promise<GitWorktreeSnapshot>,
  ): Promise<boolean> {
    // The path is kept from before the command, because the project may have another one or be
    // gone when the answer arrives.
    const path = context.store.getProjectById(projectId)?.path
    if (!path) return false
    // A commit still running in this folder now offers its stop button after one second instead of
    // eight.
    tellCommitFirst(path)
    try {
      const worktree = await change(path)
      forgetFailure(`Could not ${what}`)
      // If the project was moved or removed meanwhile, its new state isn't stored.
      if (context.store.getProjectById(projectId)?.path !== path) return true
      invalidateGitProjectReads(projectId)
      markGitWorktreeChanged(path)
      // `markRaw` keeps Vue from tracking the inside of the snapshot. Replace the whole entry to
      // show a new state, because edits within it would go unnoticed.
      git.worktrees[projectId] = markRaw(worktree)
      await reads.refreshGitProjectSummary(projectId)
      return true
    } catch (error) {
      fail(error, { what: `Could not ${what}` })
      // Shows the current files, because git refuses if they have changed since.
      await reads.refreshGitWorktree(projectId, { silent: true })
      return false
    }
  }
  // Does the same for a linked worktree, whose snapshot is stored under a key made from the
  // project and the folder. The folder comes from the caller, so no project lookup is needed.
  async function inWorktree(
    projectId: string,
    cwd: string,
    what: string,
    change: (cwd: string) => Promise<GitWorktreeSnapshot>,
  ): Promise<boolean> {
    tellCommitFirst(cwd)
    try {
      const snapshot = await change(cwd)
      forgetFailure(`Could not ${what}`)
      markGitWorktreeChanged(cwd)
      git.linkedWorktreeSnapshots[linkedWorktreeKey(projectId, cwd)] = markRaw(snapshot)
      // The merge previews of this worktree were made before its changes were staged or discarded,
      // so they are dropped with the old snapshot.
      forgetMergePreviews(git, projectId, cwd)
      await reads.refreshGitLinkedWorktrees(projectId)
      return true
    } catch (error) {
      fail(error, { what: `Could not ${what}` })
      await reads.refreshGitLinkedWorktree(projectId, cwd)
      return false
    }
  }

  // Takes the command first and returns the finished method. Without `seen`, the spread adds
  // nothing and the backend gets only the folder and the path.
  const changePath =
    (command: PathCommand): PathInProject =>
    (projectId, path, seen) =>
      inProject(projectId, `${VERBS[command]} ${path}`, cwd => invokeBackend(command, { cwd, path, ...seen }))
  const changeAll =
    (command: AllCommand): InProject =>
    (projectId, seen) =>
      inProject(projectId, `${VERBS[command]} the changes`, cwd => invokeBackend(command, { cwd, ...seen }))
  const changePathIn =
    (command: PathCommand): PathInWorktree =>
    (projectId, folder, path, seen) =>
      inWorktree(projectId, folder, `${VERBS[command]} ${path}`, cwd =>
        invokeBackend(command, { cwd, path, ...seen }),
      )
  const changeAllIn =
    (command: AllCommand): InWorktree =>
    (projectId, folder, seen) =>
      inWorktree(projectId, folder, `${VERBS[command]} the changes`, cwd =>
        invokeBackend(command, { cwd, ...seen }),
      )

  return {
    stageGitPath: changePath('stage_git_path'),
    unstageGitPath: changePath('unstage_git_path'),
    revertGitPath: changePath('revert_git_path'),
    stageAllGitChanges: changeAll('stage_all_git_changes'),
    unstageAllGitChanges: changeAll('unstage_all_git_changes'),
    revertAllGitChanges: changeAll('revert_all_git_changes'),
    stageGitPathByCwd: changePathIn('stage_git_path'),
    unstageGitPathByCwd: changePathIn('unstage_git_path'),
    revertGitPathByCwd: changePathIn('revert_git_path'),
    stageAllGitChangesByCwd: changeAllIn('stage_all_git_changes'),
    unstageAllGitChangesByCwd: changeAllIn('unstage_all_git_changes'),
    revertAllGitChangesByCwd: changeAllIn('revert_all_git_changes'),
    toggleGitHunkStaged(projectId, worktreePath, change) {
      const send = (cwd: string) => invokeBackend('toggle_git_hunk_staged', { cwd, ...change })
      // `staged` describes the part before the click, so a staged part is unstaged and the message
      // says "unstage a part of …".
      const what = `${change.staged ? 'unstage' : 'stage'} a part of ${change.path}`
      return worktreePath ? inWorktree(projectId, worktreePath, what, send) : inProject(projectId, what, send)
    },
  }
}

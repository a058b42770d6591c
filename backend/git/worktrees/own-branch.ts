import { basename } from 'node:path'
import { OWN_BRANCHES } from '@shared/project-envs.ts'
import { currentBranch } from '../current-branch.ts'
import { readNote, writeNote } from '../notes.ts'
import { findCommit, type Repository, requireRepository } from '../repository.ts'
import { runGit } from '../run-git.ts'

/** Notes the branch that is checked out as the one that a worktree works on. */
export async function noteOwnBranch(path: string): Promise<void> {
  const branch = await currentBranch(path)
  if (branch) writeNote((await requireRepository(path)).gitDir, 'branch', `refs/heads/${branch}`)
}

/**
 * Returns the full name of the branch that a worktree works on, even if it was renamed. Null if the branch was deleted, or if
 * another program created the worktree.
 */
export async function findOwnBranch({ gitDir, root }: Repository): Promise<string | null> {
  // Older versions didn't store the branch, but gave it the name of the folder.
  const usual = `refs/heads/${OWN_BRANCHES}${basename(root)}`
  const ref = readNote(gitDir, 'branch') || usual
  if (await findCommit(root, ref)) return ref
  const renamed = ['--fixed-strings', `--grep-reflog=renamed ${ref} to `]
  const notes = await runGit(root, ['log', '--walk-reflogs', '--branches', ...renamed, '--format=%gD'])
  const [name] = notes.split('@{')
  return name ? `refs/heads/${name.replace(/^refs\/heads\//, '')}` : null
}

export interface WorktreeStart {
  /** The commit on which the work begins. */
  commit: string
  /** The local branch that has this commit. Null if only the remote has it. */
  branch: string | null
}
/**
 * Stores the commit on which a worktree's work begins. The person may take that commit back on their branch, and nothing else would
 * tell it from the worktree's own commits then.
 */
export async function noteStart(path: string, { commit, branch }: WorktreeStart): Promise<void> {
  writeNote((await requireRepository(path)).gitDir, 'start', `${commit} ${branch ?? ''}`)
}
/** Returns null for worktrees of older versions and of other programs. */
export function readStart({ gitDir }: Repository): WorktreeStart | null {
  const [commit, branch] = readNote(gitDir, 'start').split(' ')
  return commit ? { commit, branch: branch || null } : null
}

import { readFile, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { OWN_BRANCHES } from '@shared/project-envs.ts'
import { findCommit, type Repository, requireRepository } from '../repository.ts'
import { runGit } from '../run-git.ts'

const FILE = 'orvo-branch'

/**
 * Stores the branch that a worktree works on, beside git's own records of the worktree. Other branches may be checked out there
 * later, and would seem to be all of the work.
 */
export async function noteOwnBranch(path: string): Promise<void> {
  const { gitDir, root } = await requireRepository(path)
  const head = await runGit(root, ['symbolic-ref', '--quiet', 'HEAD'], { goodCodes: [1] })
  if (head) await writeFile(join(gitDir, FILE), head.trim())
}

/**
 * Returns the full name of the branch that a worktree works on, even if it was renamed. Null if the branch was deleted, or if
 * another program created the worktree.
 */
export async function findOwnBranch({ gitDir, root }: Repository): Promise<string | null> {
  // Older versions didn't store the branch, but gave it the name of the folder.
  const usual = `refs/heads/${OWN_BRANCHES}${basename(root)}`
  const ref = await readFile(join(gitDir, FILE), 'utf8').catch(() => usual)
  if (await findCommit(root, ref)) return ref
  const renamed = ['--fixed-strings', `--grep-reflog=renamed ${ref} to `]
  const notes = await runGit(root, ['log', '--walk-reflogs', '--branches', ...renamed, '--format=%gD'])
  const [name] = notes.split('@{')
  return name ? `refs/heads/${name.replace(/^refs\/heads\//, '')}` : null
}

const START = 'orvo-start'

export interface WorktreeStart {
  /** The commit on which the work begins. */
  commit: string
  /** The branch that this commit came from, if it came from one. */
  branch: string | null
}
/**
 * Stores the commit on which a worktree's work begins. The person may take that commit back on their branch, and nothing else would
 * tell it from the worktree's own commits then.
 */
export async function noteStart(path: string, { commit, branch }: WorktreeStart): Promise<void> {
  const { gitDir } = await requireRepository(path)
  await writeFile(join(gitDir, START), `${commit} ${branch ?? ''}`)
}
/** Returns null for worktrees of older versions and of other programs. */
export async function readStart({ gitDir }: Repository): Promise<WorktreeStart | null> {
  const text = await readFile(join(gitDir, START), 'utf8').catch(() => '')
  const [commit, branch] = text.split(' ')
  return commit ? { commit, branch: branch || null } : null
}

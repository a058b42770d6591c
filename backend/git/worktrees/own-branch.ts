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

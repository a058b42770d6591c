import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isPathInside } from '@shared/paths.ts'
import { inRealFolder } from '@system/places.ts'
import { whenAnswering } from '../../answering-folders.ts'
import { GitError } from '../git-error.ts'
import { requireRepository } from '../repository.ts'
import { runGit } from '../run-git.ts'
import { findCheckout } from '../trust.ts'

/** A checkout as git lists it. */
export interface ListedWorktree {
  path: string
  branch: string | null
  /** Id of the commit that is checked out. Before the first commit, git writes zeros. */
  head: string
  prunable: boolean
}

/** Parses the output of `git worktree list --porcelain -z`. */
export function parseWorktrees(output: string): ListedWorktree[] {
  return output
    .split('\0\0')
    .filter(Boolean)
    .map(entry => {
      const lines = entry.split('\0')
      const find = (name: string) => lines.find(line => line.startsWith(`${name} `))?.slice(name.length + 1)
      return {
        path: find('worktree') ?? '',
        branch: find('branch')?.replace('refs/heads/', '') ?? null,
        head: find('HEAD') ?? '',
        prunable: lines.some(line => line === 'prunable' || line.startsWith('prunable ')),
      }
    })
}

/** Lists all checkouts of a repository. The main one comes first. */
export async function readWorktrees(cwd: string): Promise<ListedWorktree[]> {
  const args = ['worktree', 'list', '--porcelain']
  const output = await runGit(cwd, [...args, '-z']).catch(async (error: GitError) => {
    if (error.reason !== 'tooOld') throw error
    return (await runGit(cwd, args)).replaceAll('\n', '\0')
  })
  const { commonDir, gitDir, root } = await requireRepository(cwd)
  const listed = parseWorktrees(output)
  await Promise.all(listed.map(({ path }) => whenAnswering(path)))
  // Git writes down a worktree's path once, and a link may lead there since its folder was moved.
  const worktrees = listed.map(worktree => ({ ...worktree, path: inRealFolder(worktree.path) }))
  // For a submodule, or after `git init --separate-git-dir`, git lists its own folder in place of the main checkout.
  if (gitDir === commonDir && worktrees[0]) worktrees[0].path = root
  // In a copied repository, git still lists the worktrees of the original. Deleting one would delete the original's work.
  return worktrees.filter(({ path }) => {
    if (!existsSync(join(path, '.git'))) return true
    const checkout = findCheckout(path)
    return checkout !== null && isPathInside(checkout.gitDir, commonDir)
  })
}

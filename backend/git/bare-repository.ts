import { existsSync, readdirSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { nameFew } from '@shared/count-text.ts'
import { findGitDir, readText } from './branch-of-folder.ts'
import { GitError } from './git-error.ts'
import { runGit } from './run-git.ts'

/**
 * Refuses to go on in a folder that only holds a bare repository, or leads to one. Some people keep all their worktrees beside it. It
 * has no files of its own, so git calls the folder no checkout, but a new repository there would hide the existing one.
 */
export async function requireNotBare(folder: string): Promise<void> {
  const gitDir = existsSync(join(folder, '.git')) ? findGitDir(folder) : folder
  if (!gitDir || !['HEAD', 'config', 'objects'].every(name => existsSync(join(gitDir, name)))) return
  // Only this file is read: git itself would run the programs that such a folder in somebody's repository may name.
  const read = ['config', '--file', join(gitDir, 'config'), '--type=bool', 'core.bare']
  if (!(await runGit(folder, read).catch(() => '')).includes('true')) return
  const entries = join(gitDir, 'worktrees')
  const worktrees = (existsSync(entries) ? readdirSync(entries) : []).flatMap(name => {
    const link = readText(join(entries, name, 'gitdir')).trim()
    return link ? basename(dirname(link)) : []
  })
  const named = worktrees.length ? `, such as ${nameFew(worktrees)}` : ''
  throw new GitError(
    `This folder has a bare repository, whose files are in worktrees. Add the folder of a worktree as a project instead${named}.`,
  )
}

import { join } from 'node:path'
import { exactPath, findRepository } from '../../git/repository.ts'
import { runGit } from '../../git/run-git.ts'
import { readGitStatus } from '../../git/worktrees/worktree-changes.ts'

/**
 * Finds the files that are completely staged, and returns a function that stages them again after an undo. Otherwise, the next
 * commit would include what was undone.
 */
export async function noteStagedFiles(
  folder: string,
  files: readonly string[],
): Promise<() => Promise<void>> {
  const repository = await findRepository(folder).catch(() => null)
  if (!repository || !files.length) return async () => {}
  const { root } = repository
  const meant = new Set(files)
  const { entries } = await readGitStatus({ root }, 'normal')
  const staged = entries.filter(
    ({ path, stagedKind, unstagedKind }) => stagedKind && !unstagedKind && meant.has(join(root, path)),
  )
  const paths = staged.map(({ path }) => exactPath(path))
  return async () => {
    if (paths.length) await runGit(root, ['add', '--all', '--', ...paths])
  }
}

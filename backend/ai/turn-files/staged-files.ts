import { join } from 'node:path'
import { exactPath, findRepository } from '../../git/repository.ts'
import { runGit } from '../../git/run-git.ts'
import { readGitStatus } from '../../git/worktrees/worktree-changes.ts'

/**
 * Of these files finds those that are staged as they stand, and gives what stages them so once more: the next commit would else hold
 * what has been taken back.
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

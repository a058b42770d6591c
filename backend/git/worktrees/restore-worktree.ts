import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isPathInside } from '@shared/paths.ts'
import { requireRepository } from '../repository.ts'
import { runGit } from '../run-git.ts'
import { findEntry, forgetEntry } from './remove-worktree.ts'
import { readWorktrees } from './worktrees.ts'

/**
 * Checks out anew a worktree whose folder somebody deleted beside git, with all that was committed there. False where there
 * is none, or where it may only be out of reach, as on a disk that isn't plugged in.
 */
export async function restoreWorktree({ cwd, folder }: { cwd: string; folder: string }): Promise<boolean> {
  const [, ...linked] = await readWorktrees(cwd)
  const lost = linked.find(({ path }) => isPathInside(folder, path))
  // Another thread may have brought it back just now.
  if (!lost?.branch || existsSync(folder)) return existsSync(folder)
  if (existsSync(lost.path) || !existsSync(dirname(lost.path))) return false
  const { commonDir } = await requireRepository(cwd)
  const entry = findEntry(commonDir, lost.path)
  if (!entry || existsSync(join(entry, 'locked'))) return false
  await forgetEntry(entry)
  await runGit(cwd, ['worktree', 'add', '--', lost.path, lost.branch], { timeoutMs: 600_000 })
  return existsSync(folder)
}

import { requireNothingBegun } from './operation.ts'
import { withOwnIndex } from './own-index.ts'
import type { StatusEntry } from './reads/parse-status.ts'
import { findCommit, type Repository } from './repository.ts'
import { overwrittenError, runGit } from './run-git.ts'
import { readGitStatus } from './worktrees/worktree-changes.ts'

/** What both sides give together, and the files in which they conflict. Nothing has changed by it. */
export async function tryMerge(
  root: string,
  ours: string,
  theirs: string,
): Promise<{ tree: string; conflicts: string[] }> {
  const args = ['-c', 'core.quotePath=false', 'merge-tree', '--write-tree', '--name-only', '--no-messages']
  const [tree = '', ...conflicts] = (await runGit(root, [...args, ours, theirs], { goodCodes: [1] }))
    .split('\n')
    .filter(Boolean)
  return { tree, conflicts }
}

/** Whether the branch only moves on: not where the person wants a commit for every merge. For pulls they may have set it otherwise. */
export async function isFastForward(
  root: string,
  base: string,
  before: string,
  isPull = false,
): Promise<boolean> {
  if (base !== before) return false
  for (const setting of isPull ? ['pull.ff', 'merge.ff'] : ['merge.ff']) {
    const asked = runGit(root, ['config', '--type=bool', setting], { goodCodes: [1] })
    // Git can't read "only" as one of the two.
    const value = (await asked.catch(() => 'only')).trim()
    if (value) return value !== 'false'
  }
  return true
}

export interface MergedTree {
  before: string
  tree: string
  /** The branch only moves on: what is staged may stay. */
  isAhead: boolean
}
/** Changes over which git begins no merge. It is asked on a copy of what is staged there, so that nothing moves. */
export async function findInTheWay(
  { root, gitDir }: Repository,
  { before, tree, isAhead }: MergedTree,
): Promise<{ entries: StatusEntry[]; refusal: string } | null> {
  const { entries } = await readGitStatus({ root }, 'all')
  const conflicted = entries.filter(({ conflictStatus }) => conflictStatus)
  if (conflicted.length) return { entries: conflicted, refusal: '' }
  // A commit of the merge would take along what is staged.
  const staged = isAhead ? [] : entries.filter(({ stagedKind }) => stagedKind)
  const refusal = await withOwnIndex(gitDir, async env => {
    await runGit(root, ['update-index', '-q', '--refresh'], { env, goodCodes: [1] })
    return await runGit(root, ['read-tree', '-n', '-u', '-m', before, tree], { env }).then(
      () => '',
      (error: Error) => error.message,
    )
  })
  if (staged.length) return { entries: staged, refusal }
  if (!refusal) return null
  const touched = await runGit(root, ['diff', '--name-only', '--no-renames', '-z', before, tree])
  const changed = new Set(touched.split('\0'))
  return { entries: entries.filter(({ path }) => changed.has(path)), refusal }
}

/**
 * Where git itself finds a change in the way of a merge, it sets the whole folder back to how that was a moment before, and with that
 * goes what an agent writes meanwhile. So it is asked to merge only where nothing is in the way.
 */
export async function requireMergeRoom(
  repository: Repository,
  name: string,
  { isPull = false, noFf = false } = {},
): Promise<void> {
  const { gitDir, root } = repository
  await requireNothingBegun(gitDir)
  const [before, other] = [await findCommit(root, 'HEAD'), await findCommit(root, name)]
  if (!before || !other) return
  const base = (await runGit(root, ['merge-base', before, other], { goodCodes: [1] })).trim()
  if (!base || base === other) return
  // An older git can't try it, and doesn't set anything back either.
  const merged = await tryMerge(root, before, other).catch(() => null)
  if (!merged) return
  const isAhead = !noFf && (await isFastForward(root, base, before, isPull))
  const found = await findInTheWay(repository, { before, tree: merged.tree, isAhead })
  // Git refuses at once while conflicts are open.
  if (!found?.entries.length || found.entries[0]!.conflictStatus) return
  const known = found.entries.filter(({ unstagedKind }) => unstagedKind !== 'untracked')
  const inTheWay = known.length ? known : found.entries
  throw overwrittenError(
    inTheWay.map(({ path }) => path),
    !known.length,
  )
}

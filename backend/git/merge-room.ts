import { requireNothingBegun } from './operation.ts'
import { requireNothingOverwritten } from './overwrites.ts'
import { type OwnObjects, withOwnIndex } from './own-index.ts'
import { NOBODY } from './write-stashes.ts'
import type { StatusEntry } from './reads/parse-status.ts'
import { findCommit, type Repository, writeEmptyTree } from './repository.ts'
import { overwrittenError } from './git-error.ts'
import { runGit } from './run-git.ts'
import { readGitStatus } from './worktrees/worktree-changes.ts'

/** Merges two commits without touching any file. Returns the resulting tree and the files in conflict. */
export async function tryMerge(
  root: string,
  ours: string,
  theirs: string,
  env: OwnObjects = {},
): Promise<{ tree: string; conflicts: string[] }> {
  const args = ['-c', 'core.quotePath=false', 'merge-tree', '--write-tree', '--name-only', '--no-messages']
  const [tree = '', ...conflicts] = (
    await runGit(root, [...args, ours, theirs], { env: { ...env }, goodCodes: [1] })
  )
    .split('\n')
    .filter(Boolean)
  return { tree, conflicts }
}

/**
 * Makes the change between two commits on top of HEAD or another tree, without touching any file. Returns the resulting tree and
 * the files in conflict. A cherry-pick, a revert and a stash are such changes. The first commit of a branch comes from nothing
 * (null).
 */
export async function tryChange(
  root: string,
  from: string | null,
  to: string | null,
  onto = 'HEAD',
  objects: OwnObjects = {},
): Promise<{ tree: string; conflicts: string[] }> {
  const write = async (commit: string | null, ...parents: string[]) => {
    const tree = commit ? `${commit}^{tree}` : await writeEmptyTree(root)
    const args = ['commit-tree', ...parents, '-m', 'To compare', tree]
    return (await runGit(root, args, { env: { ...NOBODY, ...objects } })).trim()
  }
  // `merge-tree` needs a common ancestor. So both sides are written as children of the state before the change.
  const base = await write(from)
  return await tryMerge(root, await write(onto, '-p', base), await write(to, '-p', base), objects)
}

/**
 * Tells if a merge would only move the branch forward. The settings `merge.ff` and `pull.ff` may demand a merge commit instead.
 */
export async function isFastForward(
  root: string,
  base: string,
  before: string,
  isPull = false,
): Promise<boolean> {
  if (base !== before) return false
  for (const setting of isPull ? ['pull.ff', 'merge.ff'] : ['merge.ff']) {
    const asked = runGit(root, ['config', '--type=bool', setting], { goodCodes: [1] })
    // The setting may also be `only`, which git fails to read as a boolean.
    const value = (await asked.catch(() => 'only')).trim()
    if (value) return value !== 'false'
  }
  return true
}

export interface MergedTree {
  before: string
  tree: string
  /** True for a fast-forward. Staged changes may stay during it, because it creates no commit. */
  isAhead: boolean
  /** Folder with the objects of the tree, if that was written only for a preview. */
  objects?: OwnObjects
}
/**
 * Finds uncommitted changes because of which git would refuse a merge. Tries the merge on a copy of the index, so that nothing
 * changes.
 */
export async function findInTheWay(
  { root, gitDir }: Repository,
  { before, tree, isAhead, objects = {} }: MergedTree,
): Promise<{ entries: StatusEntry[]; refusal: string } | null> {
  const { entries } = await readGitStatus({ root }, 'all')
  const conflicted = entries.filter(({ conflictStatus }) => conflictStatus)
  if (conflicted.length) return { entries: conflicted, refusal: '' }
  // Everything staged is in the way of a merge commit, which would include it.
  const staged = isAhead ? [] : entries.filter(({ stagedKind }) => stagedKind)
  const refusal = await withOwnIndex(gitDir, async index => {
    const env = { ...index, ...objects }
    await runGit(root, ['update-index', '-q', '--refresh'], { env, goodCodes: [1] })
    return await runGit(root, ['read-tree', '-n', '-u', '-m', before, tree], { env }).then(
      () => '',
      (error: Error) => error.message,
    )
  })
  if (staged.length) return { entries: staged, refusal }
  if (!refusal) return null
  const list = ['diff', '--name-only', '--no-renames', '-z', before, tree]
  const touched = await runGit(root, list, { env: { ...objects } })
  const changed = new Set(touched.split('\0'))
  return { entries: entries.filter(({ path }) => changed.has(path)), refusal }
}

/** Refuses a change for which git would have to overwrite uncommitted files. */
export async function requireRoomFor(repository: Repository, merged: MergedTree): Promise<void> {
  const found = await findInTheWay(repository, merged)
  // With open conflicts, git refuses at once with a message of its own, so no other is needed here.
  if (!found?.entries.length || found.entries[0]!.conflictStatus) return
  const known = found.entries.filter(({ unstagedKind }) => unstagedKind !== 'untracked')
  const inTheWay = known.length ? known : found.entries
  throw overwrittenError(
    inTheWay.map(({ path }) => path),
    known.length ? 'changedFiles' : 'newFiles',
  )
}

/**
 * Refuses a merge that uncommitted changes prevent, before git is asked. If git itself fails, it may reset the whole folder to
 * its state before the merge, and what an agent wrote meanwhile would be lost. Returns the tree that the merge will write, or null
 * when that can't be told.
 */
export async function requireMergeRoom(
  repository: Repository,
  name: string,
  { isPull = false, noFf = false } = {},
): Promise<string | null> {
  const { gitDir, root } = repository
  await requireNothingBegun(gitDir)
  const [before, other] = [await findCommit(root, 'HEAD'), await findCommit(root, name)]
  if (!before || !other) return null
  const base = (await runGit(root, ['merge-base', before, other], { goodCodes: [1] })).trim()
  if (!base || base === other) return null
  // Git before 2.38 has no `merge-tree --write-tree`. Such versions refuse to overwrite uncommitted changes themselves, and don't
  // reset the folder.
  const merged = await tryMerge(root, before, other).catch(() => null)
  if (!merged) {
    await requireNothingOverwritten(repository, other, { from: base })
    return null
  }
  const isAhead = !noFf && (await isFastForward(root, base, before, isPull))
  await requireRoomFor(repository, { before, tree: merged.tree, isAhead })
  return merged.tree
}

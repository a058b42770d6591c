import { pluralizeCount } from '@shared/count-text.ts'
import { findChanges, LISTED, listPaths } from './changes.ts'
import { withOwnIndex } from './own-index.ts'
import { READS_FILES } from './write-stashes.ts'
import { type Repository, writeTree } from './repository.ts'
import { type GitError, tellMore } from './git-error.ts'
import { runGit, WAS_WRITING } from './run-git.ts'

/**
 * Lets git restore the files that it has changed on the way to `target`. Returns those that still differ from before: git couldn't
 * write them whole, or somebody else wrote them meanwhile. They stay as they are.
 */
export async function restoreChanged(
  { gitDir, root }: Repository,
  target: string,
  /** The commit that the command started from. Null if it also resets what is staged, as an abort does. */
  from: string | null,
): Promise<string[]> {
  const touched = await withOwnIndex(gitDir, async env => {
    const options = { ...READS_FILES, env }
    const git = (args: readonly string[], input = '') => runGit(root, args, { ...options, input })
    const list = async (...args: readonly string[]) =>
      (await git([...args, '--ignore-submodules=all', '--name-only', '-z'])).split('\0').filter(Boolean)
    const reset = async (to: string, paths: readonly string[]) => {
      if (paths.length) await git(['reset', '--quiet', to, ...LISTED], listPaths(paths).input)
    }

    // Git has no single text for a file in conflict that could be restored.
    await reset(target, await list('diff-files', '--diff-filter=U'))
    const before = await writeTree(root, env)
    // Drops files that are only announced (`git add -N`). Because of them, git would refuse to restore any.
    await git(['read-tree', '-i', '-m', before])
    // Now the index has what the command was to write, so that git can compare the files with it.
    await git(['read-tree', '-i', '-m', ...(from ? [from] : []), target])
    await runGit(root, ['update-index', '-q', '--refresh'], { ...options, goodCodes: [1] })
    const all = await list('diff-index', '--cached', before)
    const different = new Set(await list('diff-files'))
    const others = all.filter(path => different.has(path))
    try {
      await reset(before, others)
      // Git looks at each file again before it writes any.
      await git(['read-tree', '-m', '-u', before])
      // Writes only files that are missing, because git deletes a file before it writes it anew.
      await git(['checkout-index', '--quiet', '-z', '--stdin'], all.join('\0'))
    } catch {
      // The files that git couldn't restore are listed below.
    }
    return all
  })
  const changes = await findChanges(root, { place: null, only: touched })
  return changes.flatMap(({ path, unstagedKind }) => (unstagedKind ? path : []))
}

/**
 * Called when a command has failed that may only write files without uncommitted changes. If git was writing already, the files
 * would look like changes of the person, and the next try would be refused. So git itself takes them back.
 */
export async function giveBack(
  repository: Repository,
  error: GitError,
  /** The commit or tree whose files the command was to write, if known. */
  target: string | null,
): Promise<never> {
  if (!WAS_WRITING.test(error.output)) throw error
  const left = target && (await restoreChanged(repository, target, 'HEAD').catch(() => null))
  const [first, ...others] = left ?? []
  const more = others.length ? ` and ${pluralizeCount(others.length, 'other file')}` : ''
  const where = first ? ` in ${first}${more}` : ''
  const now = left?.length === 0 ? 'Nothing was changed' : `Discard or stash what has changed${where}`
  throw tellMore(error, `${now}.`)
}

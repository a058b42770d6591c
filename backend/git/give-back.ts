import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { pluralizeCount } from '@shared/count-text.ts'
import { LISTED, listPaths } from './changes.ts'
import { withOwnIndex } from './own-index.ts'
import { READS_FILES } from './put-away.ts'
import type { Repository } from './repository.ts'
import { GitError, runGit, WAS_WRITING } from './run-git.ts'

/**
 * Restores the text that the index has for files which already have that of `target`. Returns the files that have neither: git
 * couldn't write them whole, or somebody else wrote them meanwhile. Those stay as they are.
 */
async function restoreWritten({ gitDir, root }: Repository, target: string): Promise<string[]> {
  return await withOwnIndex(gitDir, async env => {
    const git = (args: readonly string[], input = '') => runGit(root, args, { ...READS_FILES, env, input })
    const compare = ['--ignore-submodules=all', '--name-only', '-z']
    const list = async (...args: readonly string[]) =>
      (await git([...args, ...compare])).split('\0').filter(Boolean)
    // Reads the files without storing their text, because the disk may be full.
    const read = async (paths: readonly string[]) => {
      const args = ['update-index', '--info-only', '--ignore-skip-worktree-entries']
      const input = paths.map(path => `${path}\0`).join('')
      await git([...args, '--add', '--remove', '--replace', '-z', '--stdin'], input)
    }

    const before = (await git(['write-tree'])).trim()
    const touched = await list('diff-tree', '-r', before, target)
    const areFolders = await Promise.all(
      touched.map(path =>
        lstat(join(root, path)).then(
          found => found.isDirectory(),
          () => false,
        ),
      ),
    )
    await read(touched.filter((_, at) => !areFolders[at]))
    const changed = new Set(await list('diff-index', '--cached', before))
    const others = (await list('diff-index', '--cached', target)).filter(path => changed.has(path))
    if (others.length) await git(['reset', '--quiet', before, ...LISTED], listPaths(others).input)
    // Git looks at each file again before it writes any, and refuses to delete new files along with a folder.
    await git(['read-tree', '-m', '-u', before])
    if (!others.length) return []
    // Writes only files that are missing, because git deletes a file before it writes it anew.
    await git(['checkout-index', '--quiet', '-z', '--stdin'], others.join('\0')).catch(() => {})
    await read(others)
    return await list('diff-index', '--cached', before)
  })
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
  const { message, output, reason } = error
  if (!WAS_WRITING.test(output)) throw error
  const left = target && (await restoreWritten(repository, target).catch(() => null))
  if (left?.length === 0) throw new GitError(`Nothing was changed: ${message}`, reason, output)
  const [first = 'some files', ...others] = left ?? []
  const named = others.length ? `${first} and ${pluralizeCount(others.length, 'other file')}` : first
  const cause = message.replace(/\.?$/, '.')
  throw new GitError(`${cause} Discard or stash what has changed in ${named}.`, reason, output)
}

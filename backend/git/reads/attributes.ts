import { runGit } from '../run-git.ts'

/** Returns the values that a repository's `.gitattributes` give to files, by path and in the order of the names. */
export async function readAttributes(
  cwd: string,
  names: readonly string[],
  paths: readonly string[],
): Promise<Map<string, string[]>> {
  const found = new Map<string, string[]>(paths.map(path => [path, []]))
  if (!paths.length) return found
  const input = paths.map(path => `${path}\0`).join('')
  const items = (await runGit(cwd, ['check-attr', '-z', '--stdin', ...names], { input })).split('\0')
  for (let i = 0; i + 2 < items.length; i += 3) found.get(items[i]!)?.push(items[i + 2]!)
  return found
}

/** Leaves out the files of which git has only a pointer, because Git LFS stores them elsewhere. */
export const WITHOUT_LFS = ['--', ':/', ':(exclude,top,attr:filter=lfs)']
export async function findLfsFiles(root: string, paths: readonly string[]): Promise<Set<string>> {
  const found = await readAttributes(root, ['filter'], paths)
  return new Set(paths.filter(path => found.get(path)![0] === 'lfs'))
}

/** Tells if a file can't be merged line by line: the repository says so, or git has only a pointer to its content. */
export async function isMergedWhole(root: string, path: string): Promise<boolean> {
  const [filter, merge] = (await readAttributes(root, ['filter', 'merge'], [path])).get(path)!
  return filter === 'lfs' || merge === 'unset' || merge === 'binary'
}

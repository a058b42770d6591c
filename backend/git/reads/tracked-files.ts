import { requireRepository } from '../repository.ts'
import { runGit } from '../run-git.ts'
import { toSearchable } from './search-files.ts'

export interface ListTrackedFiles {
  cwd: string
  query: string
  limit: number
}

/** Finds paths that contain every word of the query. Matches at the start of a file's name come first. */
function findPaths(paths: readonly string[], query: string, limit: number): string[] {
  const words = toSearchable(query).split(/\s+/).filter(Boolean)
  if (!words.length) return paths.slice(0, limit)
  const ranked = paths.flatMap(path => {
    const text = toSearchable(path)
    if (!words.every(word => text.includes(word))) return []
    const name = text.slice(text.lastIndexOf('/') + 1)
    const rank = name.startsWith(words[0]!) ? 0 : words.some(word => name.includes(word)) ? 1 : 2
    return { path, rank }
  })
  return ranked
    .sort((a, b) => a.rank - b.rank || a.path.length - b.path.length)
    .slice(0, limit)
    .map(({ path }) => path)
}

export async function listTrackedFiles({ cwd, query, limit }: ListTrackedFiles): Promise<string[]> {
  const { root } = await requireRepository(cwd)
  const paths = (await runGit(root, ['ls-files', '-z'])).split('\0').filter(Boolean)
  return findPaths([...new Set(paths)], query, limit)
}

import type { Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { ProjectFile } from '@shared/contract/workspace.ts'
import { runGit } from './run-git.ts'
import { findPaths } from './tracked-files.ts'

/** A search asks again with every key. */
const KEEP_MS = 5000
const MAX_FOLDERS = 8
/** Outside a repository nothing says what is worth listing. */
const MAX_WALKED = 50_000
const SKIPPED = new Set(['node_modules', '.git'])

async function walk(root: string): Promise<string[]> {
  const paths: string[] = []
  const folders = ['']
  for (const folder of folders) {
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch((): Dirent[] => [])
    for (const entry of entries) {
      const path = folder ? `${folder}/${entry.name}` : entry.name
      if (entry.isDirectory() && !SKIPPED.has(entry.name)) folders.push(path)
      else if (entry.isFile()) paths.push(path)
    }
    if (paths.length > MAX_WALKED) break
  }
  return paths
}
async function listFiles(cwd: string): Promise<string[]> {
  const options = ['-z', '--cached', '--others', '--exclude-standard']
  const output = await runGit(cwd, ['ls-files', ...options]).catch(() => null)
  return output === null ? await walk(cwd) : [...new Set(output.split('\0').filter(Boolean))]
}

const lists = new Map<string, { at: number; paths: Promise<string[]> }>()
function readList(cwd: string): Promise<string[]> {
  const known = lists.get(cwd)
  if (known && Date.now() - known.at < KEEP_MS) return known.paths
  const paths = listFiles(cwd)
  lists.delete(cwd)
  lists.set(cwd, { at: Date.now(), paths })
  if (lists.size > MAX_FOLDERS) lists.delete(lists.keys().next().value!)
  return paths
}

/** The files of a folder that fit a search, without what git ignores; one named exactly comes first. */
export async function searchFiles(request: {
  cwd: string
  query: string
  limit: number
}): Promise<ProjectFile[]> {
  const { cwd, query, limit } = request
  const paths = await readList(cwd)
  const exact = paths.filter(path => path === query.trim())
  const found = findPaths(paths, query, limit).filter(path => !exact.includes(path))
  return [...exact, ...found].slice(0, limit).map(path => {
    const folder = dirname(path)
    return { path, basename: basename(path), dirname: folder === '.' ? '' : folder }
  })
}

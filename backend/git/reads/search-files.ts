import { join } from 'node:path'
import { readEntries } from '@system/files.ts'
import { runGit } from '../run-git.ts'

export interface FoundFile {
  path: string
  basename: string
  dirname: string
}

const FRESH_MS = 5000
const MAX_FILES = 50_000
const SKIPPED = new Set(['node_modules', '.git'])

/**
 * Lists a folder's files without git, for folders outside of a repository. Files near the top come first, as the list is limited.
 */
async function walk(root: string): Promise<string[]> {
  const files: string[] = []
  const folders = ['']
  for (const folder of folders) {
    if (files.length >= MAX_FILES) break
    const entries = await readEntries(join(root, folder)).catch(() => [])
    for (const entry of entries) {
      const path = folder ? `${folder}/${entry.name}` : entry.name
      if (entry.isFile()) files.push(path)
      else if (entry.isDirectory() && !SKIPPED.has(entry.name)) folders.push(path)
    }
  }
  return files
}
async function listFiles(cwd: string): Promise<string[]> {
  try {
    const listed = await runGit(cwd, ['ls-files', '-z', '--cached', '--others', '--exclude-standard'])
    return [...new Set(listed.split('\0'))].filter(Boolean)
  } catch {
    return walk(cwd)
  }
}

/**
 * Lists of files by folder, kept for some seconds: a search runs at every key press, and reading the folder each time would be
 * slow.
 */
const lists = new Map<string, { readAtMs: number; files: Promise<string[]> }>()
function filesOf(cwd: string): Promise<string[]> {
  const known = lists.get(cwd)
  if (known && performance.now() - known.readAtMs < FRESH_MS) return known.files
  const files = listFiles(cwd)
  lists.clear()
  lists.set(cwd, { readAtMs: performance.now(), files })
  return files
}

/** A path or query as it is compared. Files that come from a Mac may have "é" or "й" in their names as two characters. */
export const toSearchable = (text: string): string => text.normalize().toLowerCase()

function rank(path: string, query: string): number {
  const lower = toSearchable(path)
  const name = lower.slice(lower.lastIndexOf('/') + 1)
  if (lower === query) return 0
  if (name === query) return 1
  if (name.startsWith(query)) return 2
  if (name.includes(query)) return 3
  return lower.includes(query) ? 4 : Infinity
}

export async function searchFiles({
  cwd,
  query,
  limit,
}: {
  cwd: string
  query: string
  limit: number
}): Promise<FoundFile[]> {
  const wanted = toSearchable(query.trim())
  return (await filesOf(cwd))
    .map(path => ({ path, place: rank(path, wanted) }))
    .filter(({ place }) => place < Infinity)
    .toSorted((a, b) => a.place - b.place || a.path.length - b.path.length || (a.path < b.path ? -1 : 1))
    .slice(0, limit)
    .map(({ path }) => {
      const cut = path.lastIndexOf('/')
      return { path, basename: path.slice(cut + 1), dirname: cut < 0 ? '' : path.slice(0, cut) }
    })
}

import type { GitCommitStats, GitDiffFile } from '@shared/contract/git.ts'
import { changeKind } from './parse-status.ts'

/** How every diff is asked for: as git itself sees it, whatever the person's settings say. */
export const DIFF_OPTIONS = [
  '--no-color',
  '--no-ext-diff',
  '--no-textconv',
  '--no-relative',
  '--submodule=short',
  '--find-renames',
]
export const LIST_FILES = [...DIFF_OPTIONS, '--raw', '--numstat', '-z']

/**
 * A patch in the parts of its files. Lines of files begin with a sign, so this is always a head; only a line feed ends a
 * line.
 */
export const splitPatch = (patch: string): string[] => patch.split(/(?<![^\n])(?=diff --git )/)
/** The same for the hunks of one file; what stands before them comes first. */
export const splitHunks = (section: string): string[] => section.split(/(?<![^\n])(?=@@ )/)

/** Reads `--raw --numstat -z`: first what happened to each path, then the numbers. */
export function parseDiffFiles(output: string): GitDiffFile[] {
  const items = output.split('\0')
  const files = new Map<string, GitDiffFile>()
  for (let i = 0; i < items.length; i++) {
    const item = items[i]!
    if (item.startsWith(':')) {
      const letter = item.slice(item.lastIndexOf(' ') + 1)
      const moved = /^[RC]/.test(letter)
      const previousPath = moved ? items[++i]! : null
      const path = items[++i]!
      const counts = { additions: 0, deletions: 0, binary: false }
      files.set(path, { path, previousPath, kind: changeKind(letter), ...counts })
      continue
    }
    const numbers = /^(\d+|-)\t(\d+|-)\t/.exec(item)
    if (!numbers) continue
    // The two paths of a moved file follow by themselves.
    const path = item.slice(numbers[0].length) || items[(i += 2)]!
    const file = files.get(path)
    if (!file) continue
    file.binary = numbers[1] === '-'
    file.additions = Number(numbers[1]) || 0
    file.deletions = Number(numbers[2]) || 0
  }
  return [...files.values()]
}

export function sumStats(files: readonly GitDiffFile[]): GitCommitStats {
  const sum = (key: 'additions' | 'deletions') => files.reduce((total, file) => total + file[key], 0)
  return {
    filesChanged: files.length,
    insertions: sum('additions'),
    deletions: sum('deletions'),
    binaryFiles: files.filter(file => file.binary).length,
  }
}

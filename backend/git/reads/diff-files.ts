import type { GitCommitStats, GitDiffFile } from '@shared/contract/git.ts'
import { changeKind } from './parse-status.ts'

/** Options of every diff, so that the person's git settings don't change its format. */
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
 * Splits a patch by file. A line that begins with "diff --git" is always a header, because lines of a file's text begin with a
 * sign (+, - or a blank). Splits only at line feeds, as texts may contain other line breaks.
 */
export const splitPatch = (patch: string): string[] => patch.split(/(?<![^\n])(?=diff --git )/)
/** Splits a file's part of a patch into its hunks. The first item is the header. */
export const splitHunks = (section: string): string[] => section.split(/(?<![^\n])(?=@@ )/)

/**
 * Parses the output of `git diff --raw --numstat -z`. Git lists the kind of change for all files first, and then their numbers of
 * lines.
 */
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
    // For a moved file, both paths follow as separate items.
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

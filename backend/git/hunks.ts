import type { GitHunk, GitWorktreeSnapshot } from '@shared/contract/git.ts'
import { splitLines } from '@shared/line-diff.ts'
import { findLfsFiles } from './reads/attributes.ts'
import { decodeWholePatch, parseWholePatch, readWholePatch } from './reads/file-texts.ts'
import { requireRepository } from './repository.ts'
import { GitError } from './git-error.ts'
import { runGit } from './run-git.ts'
import { readWorktree } from './worktrees/worktree-changes.ts'

const CONTEXT = 3
/** Encoding in which files are read. Latin-1 has one character for each byte, so text in any encoding is staged unchanged. */
const BYTES = 'latin1'

/** Writes a path as git quotes it in patches. That form can hold any file name. */
const quotePath = (path: string) =>
  `"${path.replace(/[^ !#-[\]-~]/gu, sign =>
    [...Buffer.from(sign)].map(byte => `\\${byte.toString(8).padStart(3, '0')}`).join(''),
  )}"`

export const splitWhole = (text: string): string[] => text.match(/[^\n]*\n|[^\n]+$/g) ?? []
const sign = (lines: readonly string[], mark: string) =>
  lines
    .map(line => (line.endsWith('\n') ? `${mark}${line}` : `${mark}${line}\n\\ No newline at end of file\n`))
    .join('')

interface Sides {
  old: readonly string[]
  new: readonly string[]
}
const takeHunk = (sides: Sides, { oldStart, newStart, oldLines, newLines }: GitHunk): Sides => ({
  old: sides.old.slice(oldStart, oldStart + oldLines.length),
  new: sides.new.slice(newStart, newStart + newLines.length),
})
const isSame = (some: readonly string[], others: readonly string[]) =>
  some.length === others.length && some.every((line, i) => line === others[i])

/**
 * Writes a patch with only this hunk. The unchanged lines around it come from the version that is in the index now, or git
 * couldn't apply it.
 */
function writePatch(path: string, sides: Sides, hunk: GitHunk, indexIsNew: boolean): string {
  const changed = takeHunk(sides, hunk)
  const [around, start, count] = indexIsNew
    ? [sides.new, hunk.newStart, hunk.newLines.length]
    : [sides.old, hunk.oldStart, hunk.oldLines.length]
  const before = around.slice(Math.max(0, start - CONTEXT), start)
  const after = around.slice(start + count, start + count + CONTEXT)
  const first = start - before.length
  const range = (lines: readonly string[]) => {
    const length = before.length + lines.length + after.length
    return `${length ? first + 1 : first},${length}`
  }
  const [from, to] = [quotePath(`a/${path}`), quotePath(`b/${path}`)]
  return [
    `diff --git ${from} ${to}\n--- ${from}\n+++ ${to}\n`,
    `@@ -${range(changed.old)} +${range(changed.new)} @@\n`,
    sign(before, ' '),
    sign(changed.old, '-'),
    sign(changed.new, '+'),
    sign(after, ' '),
  ].join('')
}

export interface ChangeHunk {
  cwd: string
  path: string
  /** True to unstage the hunk, false to stage it. */
  staged: boolean
  hunk: GitHunk
}
export async function toggleHunk({ cwd, path, staged, hunk }: ChangeHunk): Promise<GitWorktreeSnapshot> {
  const { root } = await requireRepository(cwd)
  const bytes = await readWholePatch(root, path, staged)
  const shown = await decodeWholePatch(bytes, { cwd: root, path })
  const exact = parseWholePatch(bytes.toString(BYTES))
  // Only `git add` lets Git LFS store the content. A patch would stage a pointer to nothing.
  const isOfLfs = (await findLfsFiles(root, [path])).size > 0
  if (isOfLfs || !exact?.hasLines || exact.oldText === null || exact.newText === null)
    throw new GitError('This file can only be staged as a whole.')
  const texts = takeHunk(
    { old: splitLines(shown?.oldText ?? ''), new: splitLines(shown?.newText ?? '') },
    hunk,
  )
  if (!isSame(texts.old, hunk.oldLines) || !isSame(texts.new, hunk.newLines))
    throw new GitError('The file has changed since it was shown. Look at it again.')
  const sides = { old: splitWhole(exact.oldText), new: splitWhole(exact.newText) }
  const patch = writePatch(path, sides, hunk, staged)
  const options = [
    '--cached',
    '--whitespace=nowarn',
    '--no-ignore-whitespace',
    ...(staged ? ['--reverse'] : []),
  ]
  await runGit(root, ['apply', ...options, '-'], { input: Buffer.from(patch, BYTES) })
  return (await readWorktree({ cwd: root }))!
}

import type { FoundLine, ReviewSide } from '@shared/pull-requests/reviews.ts'
import { unquote } from '../../git/reads/blame.ts'
import { DIFF_OPTIONS, splitHunks, splitPatch } from '../../git/reads/diff-files.ts'
import { exactPath, findCommit } from '../../git/repository.ts'
import { runGit } from '../../git/run-git.ts'
import { findMergeBase } from './pull-heads.ts'

/** Lines that were replaced: the first one, and their numbers before and now. */
interface Change {
  start: number
  was: number
  now: number
}
/** Finds a line by how the lines of its file have changed. For a changed line, returns the one that stands in its place. */
export function moveLine(changes: readonly Change[], line: number): { line: number; isChanged: boolean } {
  let shift = 0
  for (const { start, was, now } of changes) {
    if (line >= start && line < start + was)
      return { line: start + shift + Math.min(line - start, Math.max(now - 1, 0)), isChanged: true }
    // For an insertion, git names the line before it. That line stays, and only later ones move.
    if (line > start + Math.max(was, 1) - 1) shift += now - was
  }
  return { line: line + shift, isChanged: false }
}

/** Finds the renamed files between two commits. Returns their new paths by the old ones. */
async function readRenames(cwd: string, from: string, to: string): Promise<Map<string, string>> {
  const options = [...DIFF_OPTIONS, '--diff-filter=R', '--name-status', '-z']
  const items = (await runGit(cwd, ['diff', ...options, from, to, '--'])).split('\0')
  return new Map(items.flatMap((path, i) => (i % 3 === 1 ? [[path, items[i + 1]!] as const] : [])))
}

type Moves = (path: string) => { path: string; changes: readonly Change[] }
/** Finds out how files and their lines have moved between two commits. */
async function readMoves(cwd: string, from: string, to: string, paths: readonly string[]): Promise<Moves> {
  if (from === to) return path => ({ path, changes: [] })
  const renames = await readRenames(cwd, from, to)
  // Git recognizes a renamed file only if it is asked about both paths.
  const asked = new Set(paths.flatMap(path => [path, renames.get(path) ?? path]))
  const options = [...DIFF_OPTIONS, '--src-prefix=a/', '--dst-prefix=b/', '-U0', from, to, '--']
  const args = ['-c', 'core.quotePath=false', 'diff', ...options, ...[...asked].map(exactPath)]
  const changes = new Map<string, Change[]>()
  for (const part of splitPatch(await runGit(cwd, args))) {
    const [header = '', ...hunks] = splitHunks(part)
    const path = unquote(/^--- (.+?)\t?$/m.exec(header)?.[1] ?? '')
    const found = hunks.map(hunk => {
      const [, start, was = 1, now = 1] = /^@@ -(\d+)(?:,(\d+))? \+\d+(?:,(\d+))? @@/.exec(hunk)!
      return { start: Number(start), was: Number(was), now: Number(now) }
    })
    changes.set(path.slice('a/'.length), found)
  }
  return path => ({ path: renames.get(path) ?? path, changes: changes.get(path) ?? [] })
}
/**
 * Works like `readMoves`, but for the old side of the diff. Its lines belong to the commit at which the pull request left the
 * target branch, and they move when the target branch is merged into the pull request.
 */
async function readOldMoves(
  { baseSha, cwd }: FindLines,
  from: string,
  to: string,
  paths: readonly string[],
): Promise<Moves> {
  const [before, after] = await Promise.all([from, to].map(head => findMergeBase(cwd, baseSha, head)))
  const renames = await readRenames(cwd, before!, from)
  const oldPaths = new Map([...renames].map(([was, now]) => [now, was]))
  const toOld = (path: string) => oldPaths.get(path) ?? path
  const moves = await readMoves(cwd, before!, after!, paths.map(toOld))
  return path => moves(toOld(path))
}

export interface FindLines {
  cwd: string
  /** The target branch's last commit. */
  baseSha: string
  from: string
  to: string
  lines: readonly { path: string; side: ReviewSide; line: number }[]
}
/**
 * Finds lines of a pull request's diff again in the diff of a newer commit, also in renamed files. Null if the older commit is no
 * longer here.
 */
export async function findLines(wanted: FindLines): Promise<FoundLine[] | null> {
  const { cwd, lines } = wanted
  const [from, to] = await Promise.all([findCommit(cwd, wanted.from), findCommit(cwd, wanted.to)])
  if (!from || !to) return null
  const paths = lines.map(({ path }) => path)
  const moves = await readMoves(cwd, from, to, paths)
  const hasOld = lines.some(({ side }) => side === 'LEFT')
  const oldMoves = hasOld ? await readOldMoves(wanted, from, to, paths) : moves
  return lines.map(({ line, path, side }) => {
    const { changes } = side === 'LEFT' ? oldMoves(path) : moves(path)
    // On both sides, a comment names the file as it is called now.
    return { path: moves(path).path, ...moveLine(changes, line) }
  })
}

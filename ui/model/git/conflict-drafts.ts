import { compareLines, splitWholeLines } from '@shared/line-diff.ts'

/** A replaced part of a text. The lines of the file that weren't edited needn't be stored with it. */
type Change = readonly [start: number, length: number, text: string]

/** Unfinished text of a file with conflicts. */
export interface ConflictDraft {
  cwd: string
  path: string
  /** Tells if the file still has the text to which the changes belong. */
  base: string
  changes: readonly Change[]
}

function hashOf(text: string): string {
  let hash = 0x811c9dc5
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193)
  return `${text.length}:${hash >>> 0}`
}
/** The last text and its hash, because each key in the editor asks for that of the same file. */
let hashed = { text: '', hash: hashOf('') }
function baseOf(text: string): string {
  if (text !== hashed.text) hashed = { text, hash: hashOf(text) }
  return hashed.hash
}

function listChanges(before: string, now: string): Change[] {
  const shortest = Math.min(before.length, now.length)
  let start = 0
  while (start < shortest && before.charCodeAt(start) === now.charCodeAt(start)) start++
  start = before.slice(0, start).lastIndexOf('\n') + 1
  let end = 0
  const isEqual = (at: number) => before.charCodeAt(before.length - at) === now.charCodeAt(now.length - at)
  while (end < shortest - start && isEqual(end + 1)) end++
  // Edits in several places are told apart by lines.
  const [from, to] = [before, now].map(text => splitWholeLines(text.slice(start, text.length - end)))
  const changes: Change[] = []
  let [i, j] = [0, 0]
  for (const { added, kept, removed } of compareLines(from!, to!)) {
    const lengthOf = (lines: readonly string[]) => lines.reduce((length, line) => length + line.length, 0)
    start += lengthOf(from!.slice(i, i + kept))
    const old = lengthOf(from!.slice(i + kept, i + kept + removed))
    const text = to!.slice(j + kept, j + kept + added).join('')
    if (old || text) changes.push([start, old, text])
    start += old
    i += kept + removed
    j += kept + added
  }
  return changes
}

export const makeConflictDraft = (
  place: Pick<ConflictDraft, 'cwd' | 'path'>,
  loaded: string,
  text: string,
): ConflictDraft => ({ ...place, base: baseOf(loaded), changes: listChanges(loaded, text) })

/** Returns the edited text. Null if the file has changed since the edits. */
export function readConflictDraft({ base, changes }: ConflictDraft, loaded: string): string | null {
  if (base !== baseOf(loaded)) return null
  return changes.reduceRight(
    (text, [start, length, now]) => text.slice(0, start) + now + text.slice(start + length),
    loaded,
  )
}

/** Reads the stored drafts. Earlier versions stored the whole texts, and before that a single draft. */
export function restoreConflictDrafts(stored: unknown): ConflictDraft[] {
  return [stored].flat().flatMap(raw => {
    const { base, before, changes, cwd, path, text } = (raw ?? {}) as Record<string, unknown>
    if (typeof cwd !== 'string' || typeof path !== 'string') return []
    if (typeof before === 'string' && typeof text === 'string')
      return makeConflictDraft({ cwd, path }, before, text)
    return typeof base === 'string' && Array.isArray(changes) && changes.every(Array.isArray)
      ? { cwd, path, base, changes: changes as unknown as Change[] }
      : []
  })
}

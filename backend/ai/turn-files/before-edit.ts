import type { FileDiff } from '@shared/ai/session-records.ts'
import { type FileState, NO_FILE } from './file-state.ts'
import { mergeChanges } from './merge-changes.ts'

export interface Edit {
  /** The file when the agent named it. Some agents write first, so it may contain the edit already, or a part of it. */
  copy: FileState
  /** True if the copy certainly doesn't contain the edit. */
  isSound: boolean
  /** The file when the edit had ended. */
  found: FileState
  /** True if the file was created during the turn. */
  isNew: boolean
  /** The agent's own report of its edits: the whole text, or only the changed part. */
  diffs: readonly FileDiff[]
  /** True if the agent reports success. An edit that failed or was stopped may have been written, too. */
  isDone: boolean
}
type Replacement = Record<'oldText' | 'newText', string>

// Files are compared as Latin-1, which has one character for each byte, so that text in any encoding is written back unchanged.
const toText = (bytes: Buffer): string => bytes.toString('latin1')
const toBytes = (text: string): Buffer => Buffer.from(text, 'latin1')

/** Character that replaces invalid UTF-8 in a text. The original bytes can't be told from it. */
const LOST_LETTER = toText(Buffer.from('\uFFFD'))

/** Compares texts without their last line feed, because some reports leave that out. */
function isSame(one: string | undefined, other: string): boolean {
  return one?.replace(/\n$/, '') === other.replace(/\n$/, '')
}

/** Makes an edit in a text. Undefined if this isn't the text that the agent had read. */
function apply(text: string, edits: readonly Replacement[]): string | undefined {
  let edited = text
  for (const { newText, oldText } of edits) {
    if (!edited.includes(oldText)) return undefined
    edited = oldText ? edited.replace(oldText, () => newText) : newText
  }
  return edited
}
/** Tells if an edit leads from one text to another. */
function leadsTo(before: string, after: string, edits: readonly Replacement[]): boolean {
  if (isSame(apply(before, edits), after)) return true
  // If the agent has reported the whole text, others may have changed other lines before it wrote.
  const [{ newText, oldText }, ...others] = edits as [Replacement, ...Replacement[]]
  return !others.length && isSame(mergeChanges(oldText, before, newText), after)
}
/** Reverts an edit in a text. Undefined if the edit isn't there, or if it can be in several places. */
function takeOut(text: string, edits: readonly Replacement[]): string | undefined {
  let rest = text
  for (const { newText, oldText } of edits.toReversed()) {
    const at = rest === newText ? 0 : newText.trim() ? rest.indexOf(newText) : -1
    if (at < 0 || rest.includes(newText, at + 1) || !oldText || oldText.includes(LOST_LETTER))
      return undefined
    rest = rest.slice(0, at) + oldText + rest.slice(at + newText.length)
  }
  return rest
}

function toReplacements(diffs: readonly FileDiff[], text: string): Replacement[] {
  // Agents report lines without their carriage returns.
  const end = text.includes('\r\n') ? '\r\n' : '\n'
  const inFile = (part: string | null) => toText(Buffer.from((part ?? '').replace(/\r?\n/g, end)))
  return diffs.map(({ newText, oldText }) => ({ newText: inFile(newText), oldText: inFile(oldText) }))
}

/**
 * Returns what a file would contain without an agent's edit: its old text, and all that others have written meanwhile. Only what
 * the agent has reported counts as its edit. Undefined if that doesn't explain the file.
 */
export function beforeEdit(edit: Edit): Buffer | null | undefined {
  const { copy, found, isDone, isNew, isSound } = edit
  const diffs = edit.diffs.filter(({ newText, oldText }) => oldText !== newText)
  const isUnchanged = copy.digest === found.digest
  if (isUnchanged && !(isDone && diffs.length)) return found.bytes
  if (!diffs.length || copy.isLarge || found.isLarge) return undefined
  const [before, after] = [copy, found].map(({ bytes }) => (bytes ? toText(bytes) : '')) as [string, string]
  const edits = toReplacements(diffs, after)

  // A copy that was read during the write is the beginning of the new text. It may be followed by zeros.
  const isWritten = !isSound && after.startsWith(before.replace(/\0+$/, ''))
  const whole = edits.find(({ newText }) => isSame(newText, after))
  // The agent has replaced the whole file, with all that others had written before.
  if (whole && !isWritten) return copy.bytes
  // Some agents report every file that they write as a new one. It may also be one that the person has created just now.
  if (whole && !whole.oldText)
    return copy.digest === NO_FILE || (isNew && (isUnchanged || !before)) ? null : undefined

  if (!isUnchanged && leadsTo(before, after, edits)) return copy.bytes
  const edited = apply(before, edits)
  // If the copy may contain the edit already, the file is searched for the new text. That would be a guess if the edit failed.
  const isSearched = isDone && (!isSound || edited === undefined)
  const rest =
    (isSearched ? takeOut(after, edits) : undefined) ??
    (edited === undefined ? undefined : mergeChanges(edited, before, after))
  return rest === undefined || rest === after ? undefined : toBytes(rest)
}

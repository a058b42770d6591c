/*
 * Turns a file's bytes before and after a change into a record with its kind, line counts and
 * shortened texts. The counts come from the full texts, so shortening doesn't affect them.
 */
import { findChangedLines } from '@shared/ai/changed-lines.ts'
import type { ChangedFile } from '@shared/ai/session-records.ts'
import { countLineChanges, type LineCounts } from '@shared/line-diff.ts'
import { shortenDiff } from '../agents/shorten-diff.ts'

/** Beyond so many changed characters the lines are only counted, not compared. */
const MAX_COMPARED = 1_000_000

const isText = (bytes: Buffer) => !bytes.subarray(0, 8000).includes(0)
/**
 * Binary content becomes a fixed text, so the counts then don't reflect its bytes.
 */
const toText = (bytes: Buffer) => (isText(bytes) ? bytes.toString('utf8') : '(binary file)')

function countLines(text: string): number {
  // A last line without a line break counts too: "a\nb" gives 1 + 1 and "a\nb\n" gives 0 + 2.
  let count = text && !text.endsWith('\n') ? 1 : 0
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) count++
  return count
}
function countChanges(oldText: string, newText: string): LineCounts {
  const { start, oldEnd, newEnd } = findChangedLines(oldText, newText)
  const [removed, added] = [oldText.slice(start, oldEnd), newText.slice(start, newEnd)]
  // The limit applies to the differing stretch only. Beyond it, unchanged lines within the stretch
  // count as both removed and added.
  return removed.length + added.length > MAX_COMPARED
    ? { additions: countLines(added), deletions: countLines(removed) }
    : countLineChanges(removed, added)
}

/** What became of one file, with no more text of it than `maxLength`. */
export function describeChange(
  path: string,
  before: Buffer | null,
  after: Buffer | null,
  toolCallIds: string[],
  maxLength: number,
): ChangedFile {
  // A missing old file stays null, while a deleted file's new text is empty.
  const [oldText, newText] = [before && toText(before), after ? toText(after) : '']
  const kind = before === null ? 'created' : after === null ? 'deleted' : 'modified'
  const counts = countChanges(oldText ?? '', newText)
  return { ...shortenDiff({ path, oldText, newText }, maxLength), kind, ...counts, toolCallIds }
}

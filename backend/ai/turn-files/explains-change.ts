import type { FileDiff } from '@shared/ai/session-records.ts'

const withLineFeeds = (text: string): string => text.replaceAll('\r\n', '\n')
/** Agents report lines without their carriage returns, and some leave out the last line feed. */
const toLines = (text: string): string => withLineFeeds(text).replace(/[^\n]$/, '$&\n')

/** Tells if two files have the same text, also if their lines end differently. Null stands for a missing file. */
export const hasSameLines = (one: Buffer | null, other: Buffer | null): boolean =>
  one && other
    ? withLineFeeds(one.toString('latin1')) === withLineFeeds(other.toString('latin1'))
    : one === other

/** Applies a reported edit to a text. Undefined if the text doesn't contain the edit's old text. */
function makeEdit(text: string, { newText, oldText }: FileDiff, everywhere: boolean): string | undefined {
  // Some agents report the old text of a new file as empty.
  if (!oldText) return text ? undefined : toLines(newText)
  if (toLines(oldText) === text) return toLines(newText)
  const [old, now] = [withLineFeeds(oldText), withLineFeeds(newText)]
  if (!text.includes(old)) return undefined
  return toLines(everywhere ? text.replaceAll(old, () => now) : text.replace(old, () => now))
}

/**
 * Tells if the edits that an agent has reported lead from a file's old text to its new one. If not, the person, another agent or a
 * command may have written in the file, too.
 */
export function explainsChange(
  before: Buffer | null,
  after: Buffer | null,
  reports: readonly FileDiff[],
): boolean {
  const [old, now] = [before, after].map(bytes => toLines(bytes?.toString() ?? '')) as [string, string]
  // Agents report a replacement once, also if they make it in several places.
  return [true, false].some(everywhere => {
    let text: string | undefined = old
    for (const report of reports) if (text !== undefined) text = makeEdit(text, report, everywhere)
    return text === now
  })
}

/** Takes reported edits out of a file again. Undefined if their places in it aren't certain. */
function takeBackEdits(after: Buffer, reports: readonly FileDiff[]): Buffer | undefined {
  let text = after.toString()
  const hasReturns = text.includes('\r\n')
  for (const { newText, oldText } of reports.toReversed()) {
    const [old, now] = [oldText ?? '', newText].map(part =>
      hasReturns ? withLineFeeds(part).replaceAll('\n', '\r\n') : part,
    ) as [string, string]
    const parts = text.split(now)
    if (!old || !now || parts.length !== 2) return undefined
    text = parts.join(old)
  }
  const before = Buffer.from(text)
  return explainsChange(before, after, reports) ? before : undefined
}
/**
 * Finds the old text of a file that was copied only when the agent named it. Some agents write before that, so the copy may contain
 * the edit. Undefined if the reported edits don't tell.
 */
export function findOldText(
  copy: Buffer | null,
  after: Buffer | null,
  reports: readonly FileDiff[][],
): Buffer | null | undefined {
  if (!reports.length) return hasSameLines(copy, after) || after === null ? copy : undefined
  if (reports.some(diffs => explainsChange(copy, after, diffs))) return copy
  // A file that the agent has made and deleted again.
  if (after === null) return reports.some(diffs => explainsChange(null, copy, diffs)) ? null : copy
  for (const diffs of reports) {
    const old = takeBackEdits(after, diffs)
    if (old) return old
  }
  return undefined
}

/** Counts the characters in lines that two texts share. */
function countShared(one: string, other: string): number {
  const lines = new Map<string, number>()
  for (const line of one.split('\n')) lines.set(line, (lines.get(line) ?? 0) + 1)
  let shared = 0
  for (const line of other.split('\n')) {
    const left = lines.get(line)
    if (!left) continue
    shared += line.length + 1
    lines.set(line, left - 1)
  }
  return shared
}
/** Tells if a new file is a renamed one, by git's rule: at least half of it is the same. */
export function isRenamed(before: Buffer, after: Buffer, reports: readonly FileDiff[][]): boolean {
  const [smaller, larger] = [before.length, after.length].toSorted((a, b) => a - b) as [number, number]
  // An agent that deletes a file and then writes another one has renamed none.
  const isEdited = reports.some(
    diffs => diffs.every(({ newText }) => newText) && explainsChange(before, after, diffs),
  )
  if (isEdited) return true
  if (smaller * 2 < larger) return false
  return countShared(before.toString('latin1'), after.toString('latin1')) * 2 >= larger
}

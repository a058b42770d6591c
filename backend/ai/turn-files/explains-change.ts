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

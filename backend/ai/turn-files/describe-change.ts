import type { ChangedFile } from '@shared/ai/session-records.ts'
import { countChanges, shortenDiff } from '../../agents/shorten-diff.ts'

const isText = (bytes: Buffer) => !bytes.subarray(0, 8000).includes(0)
const toText = (bytes: Buffer) => (isText(bytes) ? bytes.toString('utf8') : '(binary file)')

export const changedTexts = (
  before: Buffer | null,
  after: Buffer | null,
): Pick<ChangedFile, 'oldText' | 'newText'> => ({
  oldText: before && toText(before),
  newText: after ? toText(after) : '',
})

/** Describes the change of one file for the transcript, with texts cut to `maxLength`. */
export function describeChange(
  path: string,
  before: Buffer | null,
  after: Buffer | null,
  toolCallIds: string[],
  maxLength: number,
): ChangedFile {
  const { oldText, newText } = changedTexts(before, after)
  const kind = before === null ? 'created' : after === null ? 'deleted' : 'modified'
  const counts = countChanges(oldText ?? '', newText)
  return { ...shortenDiff({ path, oldText, newText }, maxLength), kind, ...counts, toolCallIds }
}
/** Describes a change that can't be told from those by others. */
export function describeUnknown(path: string, toolCallIds: string[]): ChangedFile {
  const text = '(not kept)'
  const counts = { additions: 0, deletions: 0 }
  return { path, kind: 'modified', ...counts, oldText: text, newText: text, toolCallIds }
}

import type { ChangedFile } from '@shared/ai/session-records.ts'
import { countLineChanges } from '@shared/ai/line-counts.ts'
import { shortenDiff } from '../agents/shorten-diff.ts'

const isText = (bytes: Buffer) => !bytes.subarray(0, 8000).includes(0)
const toText = (bytes: Buffer) => (isText(bytes) ? bytes.toString('utf8') : '(binary file)')

/** What became of one file, with no more text of it than `maxLength`. */
export function describeChange(
  path: string,
  before: Buffer | null,
  after: Buffer | null,
  toolCallIds: string[],
  maxLength: number,
): ChangedFile {
  const [oldText, newText] = [before && toText(before), after ? toText(after) : '']
  const kind = before === null ? 'created' : after === null ? 'deleted' : 'modified'
  const counts = countLineChanges(oldText, newText)
  return { ...shortenDiff({ path, oldText, newText }, maxLength), kind, ...counts, toolCallIds }
}

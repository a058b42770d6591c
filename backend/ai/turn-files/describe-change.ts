import type { ChangedFile } from '@shared/ai/session-records.ts'
import { countChanges, shortenDiff } from '../../agents/shorten-diff.ts'
import { describeKind, type FileState } from './file-state.ts'

const isText = (bytes: Buffer) => !bytes.subarray(0, 8000).includes(0)
const toText = (bytes: Buffer) => (isText(bytes) ? bytes.toString('utf8') : '(binary file)')

type Content = Pick<FileState, 'bytes' | 'digest'>
export function changedTexts(before: Content, after: Content): Pick<ChangedFile, 'oldText' | 'newText'> {
  const [old, now] = [before.bytes, after.bytes]
  const [oldText, newText] = [describeKind(before.digest), describeKind(after.digest)]
  // Only the right to run has changed, or a file became a link.
  if (old && now?.equals(old) && oldText !== newText) return { oldText, newText }
  return { oldText: old && toText(old), newText: now ? toText(now) : '' }
}

/** Describes the change of one file for the transcript, with texts cut to `maxLength`. */
export function describeChange(
  path: string,
  before: Content,
  after: Content,
  toolCallIds: string[],
  maxLength: number,
): ChangedFile {
  const { oldText, newText } = changedTexts(before, after)
  const kind = before.bytes === null ? 'created' : after.bytes === null ? 'deleted' : 'modified'
  const counts = countChanges(oldText ?? '', newText)
  return { ...shortenDiff({ path, oldText, newText }, maxLength), kind, ...counts, toolCallIds }
}
/** Describes a file that an agent has changed, if nobody can tell which changes in it are the agent's. */
export function describeUnknown(path: string, isGone: boolean, toolCallIds: string[]): ChangedFile {
  const oldText = '(not kept)'
  const [kind, newText] = isGone ? (['deleted', ''] as const) : (['modified', oldText] as const)
  return { path, kind, additions: 0, deletions: 0, oldText, newText, toolCallIds }
}

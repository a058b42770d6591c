import { basename, dirname } from 'node:path'
import type { ChangedFile } from '@shared/ai/session-records.ts'
import { countChanges, shortenDiff } from '../../agents/shorten-diff.ts'
import { decodeVersion, findEncoding } from '../../git/reads/encodings.ts'
import { isBinary } from '../../git/worktrees/worktree-changes.ts'
import { describeKind, type FileState } from './file-state.ts'

type Content = Pick<FileState, 'bytes' | 'digest'>
/**
 * Returns both texts of a changed file, each in its own encoding. An agent that takes an older encoding for UTF-8 destroys letters
 * such as "ü", and the change has to show that.
 */
export async function changedTexts(
  path: string,
  before: Content,
  after: Content,
): Promise<Pick<ChangedFile, 'oldText' | 'newText'>> {
  const [old, now] = [before.bytes, after.bytes]
  const [oldText, newText] = [describeKind(before.digest), describeKind(after.digest)]
  // Only the right to run has changed, or a file became a link.
  if (old && now?.equals(old) && oldText !== newText) return { oldText, newText }
  const texts = [old, now].filter(bytes => bytes !== null && !isBinary(bytes)) as Buffer[]
  const encoding = await findEncoding(texts, { cwd: dirname(path), path: basename(path) })
  const toText = (bytes: Buffer) => (isBinary(bytes) ? '(binary file)' : decodeVersion(encoding, bytes))
  return { oldText: old && toText(old), newText: now ? toText(now) : '' }
}

/** Describes the change of one file for the transcript, with texts cut to `maxLength`. */
export async function describeChange(
  path: string,
  before: Content,
  after: Content,
  toolCallIds: string[],
  maxLength: number,
): Promise<ChangedFile> {
  const { oldText, newText } = await changedTexts(path, before, after)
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

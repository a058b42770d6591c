import type { FileDiff } from '@shared/ai/session-records.ts'

/** The replacement character of invalid UTF-8. The original bytes are lost. */
const LOST_LETTER = '\uFFFD'

/** The position of an edit in the file. "pending": not written yet; "unseen": can't be told. */
function findEdit(bytes: Buffer, oldBytes: Buffer, newBytes: Buffer): number | 'pending' | 'unseen' {
  const isGrown = newBytes.includes(oldBytes)
  // The new text of an insertion contains the old text.
  if (!isGrown && bytes.includes(oldBytes)) return 'pending'
  const at = newBytes.toString().trim() ? bytes.indexOf(newBytes) : -1
  if (at < 0) return isGrown && bytes.includes(oldBytes) ? 'pending' : 'unseen'
  return bytes.indexOf(newBytes, at + 1) < 0 ? at : 'unseen'
}

/**
 * The file's content before edits that may be written already. Some agents write first and report later, often with only the
 * changed part. Undefined when the old content can't be told. Works on bytes, so that files in other encodings keep what the edit
 * didn't touch.
 */
export function beforeEdit(found: Buffer | null, diffs: readonly FileDiff[]): Buffer | null | undefined {
  let bytes = found
  for (const { oldText, newText } of diffs.toReversed()) {
    if (oldText === newText) continue
    const isReadable = !oldText?.includes(LOST_LETTER)
    if (bytes === null) {
      if (oldText === null || newText) continue
      if (!isReadable) return undefined
      bytes = Buffer.from(oldText)
      continue
    }
    const newBytes = Buffer.from(newText)
    const oldBytes = oldText === null ? null : Buffer.from(oldText)
    if (bytes.equals(newBytes)) {
      if (!isReadable) return undefined
      bytes = oldBytes
      continue
    }
    const at = oldBytes ? findEdit(bytes, oldBytes, newBytes) : 'unseen'
    if (at === 'pending') continue
    if (at === 'unseen' || !isReadable) return undefined
    bytes = Buffer.concat([bytes.subarray(0, at), oldBytes!, bytes.subarray(at + newBytes.length)])
  }
  return bytes
}

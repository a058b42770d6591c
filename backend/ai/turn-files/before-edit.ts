import type { FileDiff } from '@shared/ai/session-records.ts'

/** Stands for bytes that are no text; where it was, nobody can say any more. */
const LOST_LETTER = '\uFFFD'

/** Where an edit can be seen in a file, or why it can't. */
function findEdit(bytes: Buffer, oldBytes: Buffer, newBytes: Buffer): number | 'pending' | 'unseen' {
  const isGrown = newBytes.includes(oldBytes)
  // An inserted line holds the text that was there before.
  if (!isGrown && bytes.includes(oldBytes)) return 'pending'
  const at = newBytes.toString().trim() ? bytes.indexOf(newBytes) : -1
  if (at < 0) return isGrown && bytes.includes(oldBytes) ? 'pending' : 'unseen'
  return bytes.indexOf(newBytes, at + 1) < 0 ? at : 'unseen'
}

/**
 * The file as it was before edits that may have been made already: some agents write first and tell us then, and often
 * name only the part that they changed. Nothing when that can't be told. Works on bytes, so that a file which isn't
 * UTF-8 keeps what the edit didn't touch.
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

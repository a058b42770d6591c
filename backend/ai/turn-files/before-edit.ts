import type { FileDiff } from '@shared/ai/session-records.ts'

/** Character that replaces invalid UTF-8 in a text. The original bytes can't be told from it. */
const LOST_LETTER = '\uFFFD'

/**
 * Finds the position of an edit in a file. Returns "pending" if the edit isn't written yet, and "unseen" if that can't be told.
 */
function findEdit(bytes: Buffer, oldBytes: Buffer, newBytes: Buffer): number | 'pending' | 'unseen' {
  const isGrown = newBytes.includes(oldBytes)
  // If the new text contains the old one, as after an insertion, finding the old text doesn't show that the edit is still to
  // come.
  if (!isGrown && bytes.includes(oldBytes)) return 'pending'
  const at = newBytes.toString().trim() ? bytes.indexOf(newBytes) : -1
  if (at < 0) return isGrown && bytes.includes(oldBytes) ? 'pending' : 'unseen'
  return bytes.indexOf(newBytes, at + 1) < 0 ? at : 'unseen'
}

/**
 * Returns a file's content from before some edits, which may be written already. Some agents write first and report later, often
 * with only the changed part of the text. Undefined if the old content can't be told. Works on bytes, so that files in other
 * encodings keep everything that the edit didn't touch.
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

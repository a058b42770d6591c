import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { extname, isAbsolute, join } from 'node:path'
import { moveSync } from '@system/files.ts'
import type { AttachmentPayload } from '@shared/ai/prompt-records.ts'
import { toRealPath } from '@system/places.ts'

/**
 * Writes attachments that were sent as bytes to files, so that a thread's record has to hold only their paths. Those of files get
 * their real paths, because a link could lead elsewhere by the time at which the prompt is sent.
 */
export function storeAttachments(
  folder: string,
  attachments: readonly AttachmentPayload[],
): AttachmentPayload[] {
  return attachments.map(({ kind, name, mimeType, size, path, dataBase64 }) => {
    const real = path && isAbsolute(path) ? toRealPath(path) : null
    const stored = { kind, name, mimeType, size, path: real, dataBase64: null }
    if (stored.path || !dataBase64) return stored
    const bytes = Buffer.from(dataBase64, 'base64')
    const ending = /^\.\w{1,10}$/.exec(extname(name))?.[0] ?? ''
    const target = join(folder, createHash('sha256').update(bytes).digest('hex') + ending)
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    if (!existsSync(target)) {
      // Writes to a temporary name first. If the disk is full, the partial file would otherwise be taken for the whole one later.
      writeFileSync(`${target}.new`, bytes, { mode: 0o600 })
      moveSync(`${target}.new`, target)
    }
    return { ...stored, path: target }
  })
}

import { isUtf8 } from 'node:buffer'
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, renameSync, writeFileSync } from 'node:fs'
import { extname, isAbsolute, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { ContentBlock, PromptCapabilities } from '@agentclientprotocol/sdk'
import type { AttachmentPayload } from '@shared/ai/prompt-records.ts'
import { toRealPath } from '@system/places.ts'
import { requireInRepository } from '../resolve-inside.ts'
import { readPlainFile } from '../read-plain-file.ts'

const MAX_INLINE = 20 * 1024 * 1024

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
      renameSync(`${target}.new`, target)
    }
    return { ...stored, path: target }
  })
}

/** Longest text that is sent with the prompt. For a longer one, the agent gets a link and reads what it needs. */
const MAX_TEXT = 64 * 1024
/** Reads a text file. Undefined if the file is binary or too long. */
async function readText(path: string): Promise<string | undefined> {
  const bytes = await readPlainFile(path, MAX_TEXT).catch(() => null)
  return bytes && isUtf8(bytes) && !bytes.includes(0) ? bytes.toString() : undefined
}

/**
 * Returns an attachment in the form in which the agent gets it. Images and short texts are part of the prompt if the agent
 * supports that. For a link, it would have to ask for permission to read what the person gave it.
 */
export async function attachmentBlock(
  attachment: AttachmentPayload,
  { embeddedContext, image: takesImages }: PromptCapabilities,
): Promise<ContentBlock | null> {
  const { kind, name, mimeType, size, path } = attachment
  if (!path || !isAbsolute(path)) return null
  requireInRepository(path)
  if (kind === 'image' && takesImages && size <= MAX_INLINE) {
    const bytes = await readPlainFile(path, MAX_INLINE).catch(() => null)
    if (bytes) return { type: 'image', data: bytes.toString('base64'), mimeType }
  }
  const text = embeddedContext ? await readText(path) : undefined
  if (text !== undefined)
    return {
      type: 'resource',
      resource: { uri: `attachment:///${encodeURIComponent(name)}`, mimeType: 'text/plain', text },
    }
  return { type: 'resource_link', name, mimeType, size, uri: pathToFileURL(path).href }
}

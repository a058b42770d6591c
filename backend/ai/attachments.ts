import { isUtf8 } from 'node:buffer'
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, renameSync, writeFileSync } from 'node:fs'
import { extname, isAbsolute, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { ContentBlock, PromptCapabilities } from '@agentclientprotocol/sdk'
import type { AttachmentPayload } from '@shared/ai/prompt-records.ts'
import { readPlainFile } from '../read-plain-file.ts'

const MAX_INLINE = 20 * 1024 * 1024

/** Puts bytes that came with an attachment into a file of their own; records hold only its path. */
export function storeAttachments(
  folder: string,
  attachments: readonly AttachmentPayload[],
): AttachmentPayload[] {
  return attachments.map(({ kind, name, mimeType, size, path, dataBase64 }) => {
    const stored = { kind, name, mimeType, size, path: path ?? null, dataBase64: null }
    if (stored.path || !dataBase64) return stored
    const bytes = Buffer.from(dataBase64, 'base64')
    const ending = /^\.\w{1,10}$/.exec(extname(name))?.[0] ?? ''
    const target = join(folder, createHash('sha256').update(bytes).digest('hex') + ending)
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    if (!existsSync(target)) {
      // On a full disk only a part is written, which must not stand for the whole from then on.
      writeFileSync(`${target}.new`, bytes, { mode: 0o600 })
      renameSync(`${target}.new`, target)
    }
    return { ...stored, path: target }
  })
}

/** A longer text is read by the agent itself, as far as it needs it. */
const MAX_TEXT = 64 * 1024
/** Nothing for what is no text. */
async function readText(path: string): Promise<string | undefined> {
  const bytes = await readPlainFile(path, MAX_TEXT).catch(() => null)
  return bytes && isUtf8(bytes) && !bytes.includes(0) ? bytes.toString() : undefined
}

/**
 * An image for agents that look at images, and a short text as it is: an agent would have to ask the person whether it may
 * read what they gave it. Else a link to the file.
 */
export async function attachmentBlock(
  attachment: AttachmentPayload,
  { embeddedContext, image: takesImages }: PromptCapabilities,
): Promise<ContentBlock | null> {
  const { kind, name, mimeType, size, path } = attachment
  if (!path || !isAbsolute(path)) return null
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

import { isUtf8 } from 'node:buffer'
import { basename, isAbsolute } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { ContentBlock, PromptCapabilities } from '@agentclientprotocol/sdk'
import type { AttachmentPayload } from '@shared/ai/prompt-records.ts'
import { requireInRepository } from '../../resolve-inside.ts'
import { readPlainFile } from '../../read-plain-file.ts'

const MAX_INLINE = 20 * 1024 * 1024

/** Longest text that is sent with the prompt. For a longer one, the agent gets a link and reads what it needs. */
const MAX_TEXT = 64 * 1024
/** Reads a text file. Undefined if the file is binary or too long. */
async function readText(path: string): Promise<string | undefined> {
  const bytes = await readPlainFile(path, MAX_TEXT).catch(() => null)
  return bytes && isUtf8(bytes) && !bytes.includes(0) ? bytes.toString() : undefined
}

/** Tells if an attachment can be given to an agent. A branch may have put a link that leads out of the repository in its way. */
export function isInReach({ path }: AttachmentPayload): boolean {
  try {
    if (path) requireInRepository(path)
    return true
  } catch {
    return false
  }
}

/**
 * Returns an attachment in the form in which the agent gets it, always with its path: the agent may have to change that file, or to
 * copy it. Images and short texts are part of the prompt if the agent supports that. For a link, it would have to ask for permission
 * to read what the person gave it.
 */
export async function attachmentBlocks(
  attachment: AttachmentPayload,
  { embeddedContext, image: takesImages }: PromptCapabilities,
): Promise<ContentBlock[]> {
  const { kind, name, mimeType, size, path } = attachment
  if (!path || !isAbsolute(path)) return []
  requireInRepository(path)
  const uri = pathToFileURL(path).href
  const named = { type: 'text', text: `The next file is ${name}, stored at ${path}` } as const
  if (kind === 'image' && takesImages && size <= MAX_INLINE) {
    const bytes = await readPlainFile(path, MAX_INLINE).catch(() => null)
    if (bytes) return [named, { type: 'image', data: bytes.toString('base64'), mimeType }]
  }
  const text = embeddedContext ? await readText(path) : undefined
  if (text !== undefined) {
    const block = { type: 'resource', resource: { uri, mimeType: 'text/plain', text } } as const
    // A pasted file is stored under another name.
    return basename(path) === name ? [block] : [named, block]
  }
  return [{ type: 'resource_link', name, mimeType, size, uri }]
}

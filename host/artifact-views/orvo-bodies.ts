/*
 * Turns request bodies and headers into checked values and packs uploaded bytes for storage. The
 * JSON readers are built on readBody, so its size limit holds for them too. Refusals are thrown as
 * OrvoHttpError, whose status becomes that of the response.
 */
import type { ArtifactFileWrite } from '@shared/library/artifact-records.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { typeOfFile } from '../local-files.ts'

const MAX_BODY_BYTES = 4 * 1024 * 1024
/**
 * Matches 7, "7" and W/"7", and captures the 7 in each case.
 */
const IF_MATCH = /^(?:W\/)?"?(\d+)"?$/
const TEXT_MIME = /^text\/|[+/](?:json|xml|javascript)$/

export class OrvoHttpError extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message)
  }
}
const tooLong = () => new OrvoHttpError(413, 'Request body exceeds 4 MB')

export async function readBody(request: Request): Promise<Buffer> {
  // Refuses a declared oversize before anything is read. A missing header counts as 0 and passes,
  // so the loop also counts the bytes that arrive.
  if (Number(request.headers.get('content-length')) > MAX_BODY_BYTES) throw tooLong()
  const chunks: Uint8Array[] = []
  let length = 0
  for await (const chunk of (request.body ?? []) as AsyncIterable<Uint8Array>) {
    length += chunk.length
    if (length > MAX_BODY_BYTES) throw tooLong()
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

/** Reads the body of a request as JSON; undefined if it is empty. */
export async function readOptionalJson(request: Request): Promise<unknown> {
  const text = new TextDecoder().decode(await readBody(request))
  if (!text.trim()) return undefined
  try {
    return JSON.parse(text) as unknown
  } catch {
    throw new OrvoHttpError(400, 'Request body is not valid JSON')
  }
}
export async function readJsonObject(
  request: Request,
  refusal = 'Request body must be a JSON object',
): Promise<Record<string, unknown>> {
  const value = await readOptionalJson(request)
  if (value === undefined) throw new OrvoHttpError(400, 'Request body must be JSON')
  if (!isPlainRecord(value)) throw new OrvoHttpError(400, refusal)
  return value
}

/** The revision that the page has read last, which the request names in a header. */
export function ifMatchRevision({ headers }: Request): number | undefined {
  const given = headers.get('if-match')?.trim()
  if (!given) return undefined
  const [, revision] = IF_MATCH.exec(given) ?? []
  // The revision is still a string here, so "0" is truthy and passes as revision 0.
  if (!revision) throw new OrvoHttpError(400, 'If-Match must be a revision number')
  return Number(revision)
}

export function encodeFile(path: string, bytes: Buffer): ArtifactFileWrite {
  if (TEXT_MIME.test(typeOfFile(path).split(';')[0]!))
    try {
      // Invalid UTF-8 throws because of fatal, and the file is then sent as base64. With
      // ignoreBOM, a leading byte order mark stays in the content instead of being lost.
      const content = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
      return { path, content, encoding: 'utf8' }
    } catch {}
  return { path, content: bytes.toString('base64'), encoding: 'base64' }
}

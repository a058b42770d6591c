/*
 * Answers requests with files from the disk and a type taken from their extension. Outside a
 * Flatpak the file is read directly, with support for `HEAD` and a single byte range. Inside one,
 * the whole body comes from another reader, whatever range was asked for. Null instead of a
 * response leaves the answer to the caller.
 */
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { extname } from 'node:path'
import { Readable } from 'node:stream'
import { fetchHostAsset } from './flatpak-reader.ts'
import { isFlatpak } from './flatpak.ts'

/**
 * Keys are in lower case, because `typeOfFile` lowers the extension before it looks here.
 */
const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.htm': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.xml': 'text/xml; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.pdf': 'application/pdf',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.ogg': 'audio/ogg',
  '.txt': 'text/plain; charset=utf-8',
  '.md': 'text/markdown; charset=utf-8',
  '.csv': 'text/csv; charset=utf-8',
}
/** MIME type by file extension. */
export const typeOfFile = (path: string): string =>
  TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream'

/** Reads a local file, which in a Flatpak is outside the sandbox. */
export async function fetchLocalAsset(
  path: string,
  request: Request,
  headers: Record<string, string> = {},
): Promise<Response | null> {
  if (!isFlatpak()) return serveFile(path, request, headers)
  const body = await fetchHostAsset(path, { signal: request.signal })
  return body && new Response(body, { headers: { ...headers, 'content-type': typeOfFile(path) } })
}

/**
 * Gives null for a path that can't be examined or isn't a regular file, such as a folder. The
 * caller's `headers` are spread first, so those set here win under the same key.
 */
export async function serveFile(
  path: string,
  request: Request,
  headers: Record<string, string> = {},
): Promise<Response | null> {
  const file = await stat(path).catch(() => null)
  if (!file?.isFile()) return null
  // A list such as `bytes=0-1,5-6` doesn't match, so the whole file is sent with status 200. Both
  // parts stay strings, so that a `0` counts as given.
  const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(request.headers.get('range') ?? '') ?? []
  // Of 1000 bytes, `bytes=-200` gives 800 to 999, and `bytes=900-5000` is cut to 900 to 999.
  const start = from ? Number(from) : to ? Math.max(0, file.size - Number(to)) : 0
  const end = from && to ? Math.min(Number(to), file.size - 1) : file.size - 1
  const partial = from !== '' || to !== ''
  // For 1000 bytes, `bytes=1000-` ends here, as 1000 > 999. An empty file without a range passes
  // with an end of -1, which makes its length 0.
  if (partial && start > end)
    return new Response(null, { status: 416, headers: { 'content-range': `bytes */${file.size}` } })
  // An empty file gets no stream, because `createReadStream` rejects an end of -1.
  const body =
    request.method === 'HEAD' || file.size === 0
      ? null
      : Readable.toWeb(createReadStream(path, { start, end }))
  return new Response(body as BodyInit | null, {
    status: partial ? 206 : 200,
    headers: {
      ...headers,
      'content-type': typeOfFile(path),
      'content-length': String(end - start + 1),
      'accept-ranges': 'bytes',
      ...(partial ? { 'content-range': `bytes ${start}-${end}/${file.size}` } : {}),
    },
  })
}

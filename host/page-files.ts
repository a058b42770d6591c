import { createReadStream } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { extname, isAbsolute, join, relative, sep } from 'node:path'
import { Readable } from 'node:stream'
import type { ReadyFile, SchemeHandler } from './runtime/index.ts'

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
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
  '.wasm': 'application/wasm',
  '.pdf': 'application/pdf',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.ogg': 'audio/ogg',
  '.txt': 'text/plain; charset=utf-8',
}

/** The file behind a page address; null when it lies outside the page's folder or can't be read as a path. */
export function resolveAppFile(folder: string, pathname: string): string | null {
  let decoded: string
  try {
    decoded = decodeURIComponent(pathname === '/' ? '/index.html' : pathname)
  } catch {
    return null
  }
  const file = join(folder, decoded)
  const inside = relative(folder, file)
  return inside === '..' || inside.startsWith(`..${sep}`) || isAbsolute(inside) || decoded.includes('\0')
    ? null
    : file
}

const typeOf = (path: string) => TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream'
/** Built files carry a fingerprint of their content in their names. */
const cacheOf = (pathname: string) =>
  pathname.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache'

/** A file's bytes, or the part of them that was asked for. */
async function serveFile(
  path: string,
  request: Request,
  headers: Record<string, string> = {},
): Promise<Response | null> {
  const file = await stat(path).catch(() => null)
  if (!file?.isFile()) return null
  const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(request.headers.get('range') ?? '') ?? []
  const start = from ? Number(from) : to ? Math.max(0, file.size - Number(to)) : 0
  const end = from && to ? Math.min(Number(to), file.size - 1) : file.size - 1
  const partial = from !== '' || to !== ''
  if (partial && start > end)
    return new Response(null, { status: 416, headers: { 'content-range': `bytes */${file.size}` } })
  const body =
    request.method === 'HEAD' || file.size === 0
      ? null
      : Readable.toWeb(createReadStream(path, { start, end }))
  return new Response(body as BodyInit | null, {
    status: partial ? 206 : 200,
    headers: {
      ...headers,
      'content-type': typeOf(path),
      'content-length': String(end - start + 1),
      'accept-ranges': 'bytes',
      ...(partial ? { 'content-range': `bytes ${start}-${end}/${file.size}` } : {}),
    },
  })
}

const forbidden = () => new Response('Forbidden', { status: 403 })
const missing = () => new Response('Not found', { status: 404 })

/** The page's own files; a path without an ending is a route of the page. */
export function serveApp(folder: string): SchemeHandler {
  return async (request, from) => {
    if (from.kind !== 'window') return forbidden()
    const { pathname } = new URL(request.url)
    const path = resolveAppFile(folder, pathname)
    if (!path) return forbidden()
    const found = await serveFile(path, request, { 'cache-control': cacheOf(pathname) })
    if (found) return found
    return (extname(path) ? null : await serveFile(join(folder, 'index.html'), request)) ?? missing()
  }
}

/** The page and what it names, as `serveApp` would answer. */
export async function readFirstFiles(folder: string): Promise<ReadyFile[]> {
  const ready = (path: string, type: string, body: Buffer): ReadyFile => ({
    path,
    headers: {
      'cache-control': cacheOf(path),
      'content-type': type,
      'content-length': String(body.length),
      'accept-ranges': 'bytes',
    },
    body,
  })
  const page = await readFile(join(folder, 'index.html'))
  const named = [...page.toString().matchAll(/(?:src|href)="(\/assets\/[^"]+)"/g)].map(([, path]) => path!)
  const files = await Promise.all(
    named.map(async path => ready(path, typeOf(path), await readFile(join(folder, path)))),
  )
  const first = ready('/', TYPES['.html']!, page)
  // The browser fetches and compiles them while the document itself is still held back.
  first.headers.link = named
    .map(
      path =>
        `<${path}>; ${path.endsWith('.css') ? 'rel=preload; as=style' : 'rel=modulepreload'}; crossorigin`,
    )
    .join(', ')
  return [first, ...files]
}

/** Any file of this machine, for our own windows alone. */
export const serveAsset: SchemeHandler = async (request, from) => {
  if (from.kind !== 'window') return forbidden()
  try {
    const path = decodeURIComponent(new URL(request.url).pathname.slice(1))
    return (isAbsolute(path) ? await serveFile(path, request) : null) ?? missing()
  } catch {
    return missing()
  }
}

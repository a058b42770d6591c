import { readFile } from 'node:fs/promises'
import { extname, isAbsolute, join, relative, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import { fetchLocalAsset, serveFile, typeOfFile } from './local-files.ts'
import type { ReadyFile, SchemeHandler } from './runtime/index.ts'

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

/** Built files carry a fingerprint of their content in their names. */
const cacheOf = (pathname: string) =>
  pathname.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache'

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

/** One of the page's own files as `serveApp` would answer; null when there is none. */
export async function readPageFile(folder: string, path: string): Promise<ReadyFile | null> {
  const file = resolveAppFile(folder, path)
  const body = file && (await readFile(file).catch(() => null))
  if (!body) return null
  return {
    path,
    headers: {
      'cache-control': cacheOf(path),
      'content-type': typeOfFile(file),
      'content-length': String(body.length),
      'accept-ranges': 'bytes',
    },
    body,
  }
}

/** The page and what it names. */
export async function readFirstFiles(folder: string): Promise<ReadyFile[]> {
  const first = await readPageFile(folder, '/')
  if (!first) return []
  const named = [...first.body.toString().matchAll(/(?:src|href)="(\/assets\/[^"]+)"/g)].map(
    ([, path]) => path!,
  )
  const files = await Promise.all(named.map(path => readPageFile(folder, path)))
  // The browser fetches and compiles them while the document itself is still held back.
  first.headers.link = named
    .map(
      path =>
        `<${path}>; ${path.endsWith('.css') ? 'rel=preload; as=style' : 'rel=modulepreload'}; crossorigin`,
    )
    .join(', ')
  return [first, ...files.filter(file => file !== null)]
}

/** Any file of this machine, for our own windows alone. */
export const serveAsset: SchemeHandler = async (request, from) => {
  if (from.kind !== 'window') return forbidden()
  try {
    const path = decodeURIComponent(new URL(request.url).pathname.slice(1))
    return (isAbsolute(path) ? await fetchLocalAsset(path, request) : null) ?? missing()
  } catch {
    return missing()
  }
}

/** No file reads another one and sends it away: each stands alone, as in any browser. */
const FILE_PAGE = {
  'cache-control': 'no-store',
  'content-security-policy': 'sandbox allow-scripts allow-forms allow-modals allow-popups allow-downloads',
}
/** The person's files in a browser pane. */
export const serveFilePage: SchemeHandler = async request => {
  try {
    const path = fileURLToPath(request.url)
    const found = await fetchLocalAsset(path, request, FILE_PAGE)
    if (!found) return new Response(`There is no file ${path}`, { status: 404, headers: FILE_PAGE })
    // The browser looks what it is, and shows what can be read.
    if (typeOfFile(path) === typeOfFile('')) found.headers.delete('content-type')
    return found
  } catch {
    return new Response('This file can not be read', { status: 404, headers: FILE_PAGE })
  }
}

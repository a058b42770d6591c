import { readFile } from 'node:fs/promises'
import { extname, isAbsolute, join, relative, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import { fetchLocalAsset, serveFile, typeOfFile } from './local-files.ts'
import type { ReadyFile, SchemeHandler } from './runtime/index.ts'

/** File for a page's URL; null if the path is invalid or outside the folder. */
function resolveAppFile(folder: string, pathname: string): string | null {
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

/** Names of built files contain a hash of their content, so they can be cached forever. */
const cacheOf = (pathname: string) =>
  pathname.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache'

const forbidden = () => new Response('Forbidden', { status: 403 })
const missing = () => new Response('Not found', { status: 404 })

/** Serves the application's page. A path without a file extension is a route of the page. */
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

/** Reads one of the page's files with the headers of `serveApp`; null if it doesn't exist. */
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

export async function readFirstFiles(folder: string): Promise<ReadyFile[]> {
  const first = await readPageFile(folder, '/')
  if (!first) return []
  const named = [...first.body.toString().matchAll(/(?:src|href)="(\/assets\/[^"]+)"/g)].map(
    ([, path]) => path!,
  )
  const files = await Promise.all(named.map(path => readPageFile(folder, path)))
  // The browser loads and compiles these files while the document's body is still held back.
  first.headers.link = named
    .map(
      path =>
        `<${path}>; ${path.endsWith('.css') ? 'rel=preload; as=style' : 'rel=modulepreload'}; crossorigin`,
    )
    .join(', ')
  return [first, ...files.filter(file => file !== null)]
}

/** Serves any local file, but only to our own windows. */
export const serveAsset: SchemeHandler = async (request, from) => {
  if (from.kind !== 'window') return forbidden()
  try {
    const path = decodeURIComponent(new URL(request.url).pathname.slice(1))
    // The browser's cache would keep pictures of threads that were deleted.
    const found = isAbsolute(path) && (await fetchLocalAsset(path, request, { 'cache-control': 'no-store' }))
    return found || missing()
  } catch {
    return missing()
  }
}

/** Each page has a host of its own, so it can keep data there, but can't read other files and send them away. */
const FILE_PAGE = {
  'cache-control': 'no-store',
  'content-security-policy':
    'sandbox allow-same-origin allow-scripts allow-forms allow-modals allow-popups allow-downloads',
}
export const serveFilePage: SchemeHandler = async request => {
  try {
    const path = fileURLToPath(request.url)
    const found = await fetchLocalAsset(path, request, FILE_PAGE)
    if (!found) return new Response(`There is no file ${path}`, { status: 404, headers: FILE_PAGE })
    // For a file of unknown type, the browser detects the type itself, and shows text files.
    if (typeOfFile(path) === typeOfFile('')) found.headers.delete('content-type')
    return found
  } catch {
    return new Response('This file can not be read', { status: 404, headers: FILE_PAGE })
  }
}

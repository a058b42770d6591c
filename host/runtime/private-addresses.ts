import { createHash } from 'node:crypto'
import { PLAIN_ORIGIN } from './app-identity.ts'
import type { Scheme } from './types.ts'

export const BUS_HOST = 'orvo-bus.localhost'
/** The addresses that frames in our page may load. Embedded pages only have to start at such an address. */
export const FRAME_POLICY = 'frame-src https://*.localhost about: blob: data:'

/** Whether requests for this URL are handled by the host and not by a web server. */
export const isPrivate = ({ protocol, host }: URL) =>
  protocol === 'https:' && /^orvo-[a-z0-9-]+\.localhost$/.test(host)

/**
 * Host of the scripts, pictures and other files that a page from a file loads. The page has a host of its own, so it can't read
 * them.
 */
const FILE_PARTS_HOST = 'orvo-file.localhost'
/** Host of a file that is shown as a page. Each has one of its own, so that it can keep data which no other file can read. */
function hostOfFile(path: string): string {
  return `orvo-f-${createHash('sha256').update(path).digest('hex').slice(0, 40)}.localhost`
}
/** Returns the address at which a file is served, if a page has asked for it at another one, as its relative links do. */
export function findFilePlace(host: string, path: string, isDocument: boolean): string | null {
  const [pathname = ''] = path.split(/[?#]/, 1)
  const own = hostOfFile(pathname)
  const place = isDocument || host === own ? own : FILE_PARTS_HOST
  return host === place ? null : `https://${place}${path}`
}

/**
 * Browsers can't load custom schemes, so each has a private HTTPS host that is only handled here: `asset://local/x` is
 * `https://orvo-asset.localhost/x`. Each artifact and extension frame has a host of its own.
 */
export function schemeOfHost(host: string): { scheme: Scheme; authority: string } | null {
  if (`https://${host}` === PLAIN_ORIGIN) return { scheme: 'app', authority: 'bundle' }
  if (host === 'orvo-asset.localhost') return { scheme: 'asset', authority: 'local' }
  // Embedded pages can't load `file:` URLs.
  if (host === FILE_PARTS_HOST || /^orvo-f-[0-9a-f]{40}\.localhost$/.test(host))
    return { scheme: 'file', authority: '' }
  const [, letter, name] = /^orvo-([ax])-([a-z0-9-]+)\.localhost$/.exec(host) ?? []
  if (!letter) return null
  return { scheme: letter === 'a' ? 'orvo-artifact' : 'orvo-ext', authority: name! }
}

/** Converts a URL with one of our schemes to the one that the browser loads; others are unchanged. */
export function browserAddress(url: string): string {
  const { protocol, host, href, pathname } = URL.canParse(url)
    ? new URL(url)
    : { protocol: '', host: '', href: url, pathname: '' }
  if (protocol === 'file:' && !host) return `https://${hostOfFile(pathname)}${href.slice('file://'.length)}`
  const [, scheme, name, rest] = /^orvo-(artifact|ext):\/\/([a-z0-9-]+)(.*)$/is.exec(url) ?? []
  return scheme ? `https://orvo-${scheme[0]!.toLowerCase()}-${name!.toLowerCase()}.localhost${rest}` : url
}
/** Reverse of `browserAddress`. */
export function schemeAddressOf(url: string): string {
  const found = URL.canParse(url) ? schemeOfHost(new URL(url).host) : null
  return found ? `${found.scheme}://${found.authority}${url.slice(new URL(url).origin.length)}` : url
}

/** Converts the origin of a private URL to our scheme; others are unchanged. */
export function schemeOrigin(url: string, pageOrigin: string): string {
  if (!URL.canParse(url)) return ''
  const { host, protocol, origin } = new URL(url)
  if (url === pageOrigin || url.startsWith(`${pageOrigin}/`)) return 'app://bundle'
  const known = schemeOfHost(host)
  if (known) return `${known.scheme}://${known.authority}`
  return origin === 'null' ? `${protocol}//${host}` : origin
}

/** Converts a URL or origin in a request header to our scheme. */
export function schemeAddress(url: string, pageOrigin: string): string {
  const origin = schemeOrigin(url, pageOrigin)
  if (!origin) return url
  const { pathname, search } = new URL(url)
  const isOrigin = !url.replace('://', '').includes('/')
  return isOrigin ? origin : `${origin}${pathname}${search}`
}

/** Origin of local files that are open as pages. */
export const FILE_ORIGIN = 'file://'
export const isFileAddress = (url: string): boolean => schemeOfHost(new URL(url).host)?.scheme === 'file'

/** Converts a content security policy with our schemes for a page at `origin`. */
export function browserPolicy(policy: string, origin: string): string {
  // `'self'` alone would refer to the local server behind the interception.
  return policy
    .replaceAll("'self'", `'self' ${origin}`)
    .replace(/\b(orvo-ext|orvo-artifact):(?!\/\/)/g, origin)
}

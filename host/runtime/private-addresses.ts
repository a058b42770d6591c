import { PLAIN_ORIGIN } from './app-identity.ts'
import type { Scheme } from './types.ts'

export const BUS_HOST = 'orvo-bus.localhost'
/** What may stand in a frame of our own page. Embedded pages begin at an `about:` address and are no frames of it later. */
export const FRAME_POLICY = 'frame-src https://*.localhost about: blob: data:'

/** Whether the interception answers for this address, and no server of the web. */
export const isPrivate = ({ protocol, host }: URL) =>
  protocol === 'https:' && /^orvo-[a-z0-9-]+\.localhost$/.test(host)

/**
 * The browser can't load from schemes of our own, so each lives at an invented secure address that leads nowhere but
 * here: `asset://local/x` at `https://orvo-asset.localhost/x`, each artifact and extension frame on a host of its own.
 */
export function schemeOfHost(host: string): { scheme: Scheme; authority: string } | null {
  if (`https://${host}` === PLAIN_ORIGIN) return { scheme: 'app', authority: 'bundle' }
  if (host === 'orvo-asset.localhost') return { scheme: 'asset', authority: 'local' }
  // Embedded pages can't load from the browser's own scheme for files.
  if (host === 'orvo-file.localhost') return { scheme: 'file', authority: '' }
  const [, letter, name] = /^orvo-([ax])-([a-z0-9-]+)\.localhost$/.exec(host) ?? []
  if (!letter) return null
  return { scheme: letter === 'a' ? 'orvo-artifact' : 'orvo-ext', authority: name! }
}

/** Where the browser finds what an address with one of our schemes names; any other stays as it is. */
export function browserAddress(url: string): string {
  const { protocol, host, href } = URL.canParse(url) ? new URL(url) : { protocol: '', host: '', href: url }
  if (protocol === 'file:' && !host) return `https://orvo-file.localhost${href.slice('file://'.length)}`
  const [, scheme, name, rest] = /^orvo-(artifact|ext):\/\/([a-z0-9-]+)(.*)$/is.exec(url) ?? []
  return scheme ? `https://orvo-${scheme[0]!.toLowerCase()}-${name!.toLowerCase()}.localhost${rest}` : url
}
/** The other way round. */
export function schemeAddressOf(url: string): string {
  const found = URL.canParse(url) ? schemeOfHost(new URL(url).host) : null
  return found ? `${found.scheme}://${found.authority}${url.slice(new URL(url).origin.length)}` : url
}

/** The origin of one of our addresses, written with its scheme; any other stays as it is. */
export function schemeOrigin(url: string, pageOrigin: string): string {
  if (!URL.canParse(url)) return ''
  const { host, protocol, origin } = new URL(url)
  if (url === pageOrigin || url.startsWith(`${pageOrigin}/`)) return 'app://bundle'
  const known = schemeOfHost(host)
  if (known) return `${known.scheme}://${known.authority}`
  return origin === 'null' ? `${protocol}//${host}` : origin
}

/** An address or origin in a request's header, written with its scheme. */
export function schemeAddress(url: string, pageOrigin: string): string {
  const origin = schemeOrigin(url, pageOrigin)
  if (!origin) return url
  const { pathname, search } = new URL(url)
  const isOrigin = !url.replace('://', '').includes('/')
  return isOrigin ? origin : `${origin}${pathname}${search}`
}

/** What belongs to a page that is itself a file of the person's. */
export const FILE_ORIGIN = 'file://'
export const isFileAddress = (url: string): boolean => schemeOfHost(new URL(url).host)?.scheme === 'file'

/** A content policy written with scheme names, as the browser has to read it for a page at `origin`. */
export function browserPolicy(policy: string, origin: string): string {
  // `'self'` alone would mean the server behind the interception.
  return policy
    .replaceAll("'self'", `'self' ${origin}`)
    .replace(/\b(orvo-ext|orvo-artifact):(?!\/\/)/g, origin)
}

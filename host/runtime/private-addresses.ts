import type { BrowserPipe, Params } from './browser-pipe.ts'
import type { ShellServer } from './shell-server.ts'
import type { Initiator, Scheme } from './types.ts'

export const BUS_HOST = 'orvo-bus.localhost'
/** The browser opens at most six connections to one name; a stream holds one for good. */
const SERVER_NAMES = 64

/**
 * The browser can't load from schemes of our own, so each lives at an invented secure address that leads nowhere but
 * here: `asset://local/x` at `https://orvo-asset.localhost/x`, each artifact and extension frame on a host of its own.
 */
export function schemeOfHost(host: string): { scheme: Scheme; authority: string } | null {
  if (host === 'orvo-app.localhost') return { scheme: 'app', authority: 'bundle' }
  if (host === 'orvo-asset.localhost') return { scheme: 'asset', authority: 'local' }
  const [, letter, name] = /^orvo-([ax])-([a-z0-9-]+)\.localhost$/.exec(host) ?? []
  if (!letter) return null
  return { scheme: letter === 'a' ? 'orvo-artifact' : 'orvo-ext', authority: name }
}

/** The origin of one of our addresses, written with its scheme; any other stays as it is. */
export function schemeOrigin(url: string, pageOrigin: string): string {
  if (!URL.canParse(url)) return ''
  const { host, protocol } = new URL(url)
  if (url === pageOrigin || url.startsWith(`${pageOrigin}/`)) return 'app://bundle'
  const known = schemeOfHost(host)
  return known ? `${known.scheme}://${known.authority}` : `${protocol}//${host}`
}

/** Leads every request for a private address to the shell server, with the secret and with who asked. */
export async function interceptPrivateAddresses(
  pipe: BrowserPipe,
  server: ShellServer,
  initiatorOf: (frameId: string) => Initiator,
): Promise<void> {
  let next = 0
  pipe.on('Fetch.requestPaused', (paused: Params) => {
    const { url, headers } = paused.request as { url: string; headers: Record<string, string> }
    const { host, pathname, search } = new URL(url)
    const from = initiatorOf(String(paused.frameId))
    pipe.post('Fetch.continueRequest', {
      requestId: paused.requestId,
      url: `http://r${next++ % SERVER_NAMES}.localhost:${server.port}${pathname}${search}`,
      headers: Object.entries({
        ...headers,
        'x-orvo-secret': server.secret,
        'x-orvo-host': host,
        'x-orvo-from': `${from.kind} ${from.origin}`,
      }).map(([name, value]) => ({ name, value: String(value) })),
    })
  })
  await pipe.send('Fetch.enable', { patterns: [{ urlPattern: 'https://orvo-*.localhost/*' }] })
}

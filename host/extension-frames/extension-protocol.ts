import type { SchemeHandler } from '../runtime/index.ts'

const ASSET_URL = /^orvo-ext:\/\/([a-z2-7]{52})\/([^?#]*)(?:\?[^#]*)?$/
const ENCODED_SEPARATOR = /%2f|%5c|\\/i
const RESERVED_PATH = /[%\\:\u0000-\u001F]/
const CAPACITY = 16 * 1024 * 1024
/** A file name that is only requested to check whether a token is still valid. */
const PROBE = '__orvo_frame__.html'
/**
 * WebRTC connections bypass every content security policy. So each script starts with this statement. That is enough for scripts,
 * as only the extension's own scripts run in a frame, but not for a nested document or an image opened as one, which have a
 * global object of their own.
 */
const NO_CALLS = 'delete globalThis.RTCPeerConnection;delete globalThis.webkitRTCPeerConnection;'
/**
 * Passes errors to Orvo's page, which writes them into the extension's log. Errors wait here until the page has opened the channel.
 * This runs before each script, but must listen only once: `NO_CALLS` deletes `RTCPeerConnection` after the first time.
 */
function tellErrors(): void {
  if (!('RTCPeerConnection' in globalThis)) return
  const untold: string[] = []
  let page: MessageEventSource | null = null
  function tell(): void {
    while (page && untold.length)
      page.postMessage({ type: 'orvo:error', message: untold.shift() }, { targetOrigin: '*' })
  }
  function note(error: unknown, message?: string): void {
    untold.push(String((error as Error | null)?.stack || message || error))
    tell()
  }
  addEventListener('error', ({ error, message }) => note(error, message))
  addEventListener('unhandledrejection', ({ reason }) => note(reason))
  addEventListener('message', ({ data, source }: MessageEvent<{ type?: unknown } | null>) => {
    if (data?.type !== 'orvo:connect') return
    page ??= source
    tell()
  })
}
/** Runs before each script, in its first line, so that the numbers of its lines stay. */
const TELL_ERRORS = `(${String(tellErrors)
  .replace(/\/\/.*$/gm, '')
  .replace(/\s*\n\s*/g, ' ')})();`

/** A frame can only load its own files, run scripts, and communicate through the channel that the page opens. */
const EXTENSION_CSP = [
  'sandbox allow-scripts',
  "default-src 'none'",
  'script-src orvo-ext:',
  "style-src orvo-ext: 'unsafe-inline'",
  'img-src orvo-ext: data: blob:',
  'font-src orvo-ext: data:',
  "connect-src 'none'",
  "frame-src 'none'",
  "worker-src 'none'",
  "form-action 'none'",
  "base-uri 'none'",
].join('; ')
const HEADERS = { 'content-security-policy': EXTENSION_CSP, 'x-content-type-options': 'nosniff' }

interface Asset {
  bytes: Buffer<ArrayBuffer>
  mime: string
}

/** The token and path in a frame's URL; null if invalid. */
export function parseExtensionAssetUrl(url: string): { token: string; path: string } | null {
  const [, token, raw] = ASSET_URL.exec(url) ?? []
  if (!token || !raw || ENCODED_SEPARATOR.test(raw)) return null
  try {
    const path = decodeURIComponent(raw)
    const isPlain = path.split('/').every(part => part !== '' && part !== '.' && part !== '..')
    return isPlain && !RESERVED_PATH.test(path) ? { token, path } : null
  } catch {
    return null
  }
}

/** Whether a script starts with "use strict", which must stay its first statement. */
function isStrict(bytes: Buffer): boolean {
  const text = bytes.toString('latin1')
  const blank = /\s+|\/\/[^\n]*|\/\*[^]*?\*\/|\u00EF\u00BB\u00BF/y
  let at = 0
  while (blank.test(text)) at = blank.lastIndex
  return /^(['"])use strict\1/.test(text.slice(at, at + 12))
}
function withoutCalls({ bytes, mime }: Asset): Asset {
  if (!mime.startsWith('text/javascript')) return { bytes, mime }
  const first = `${isStrict(bytes) ? "'use strict';" : ''}${TELL_ERRORS}${NO_CALLS}`
  // With another encoding, which a page may request, the inserted statement would be meaningless.
  return { bytes: Buffer.concat([Buffer.from(first), bytes]), mime: 'text/javascript; charset=utf-8' }
}

/** Serves the files of extension frames. They come from the backend, which checks the token. */
export function createExtensionProtocolHandler(
  invoke: (command: string, payload: unknown) => Promise<unknown>,
  capacity = CAPACITY,
): SchemeHandler & { clear: () => void } {
  /** Ordered from the least to the most recently used. */
  const cache = new Map<string, Asset>()
  let size = 0
  function clear(): void {
    cache.clear()
    size = 0
  }
  function remove(key: string): void {
    size -= cache.get(key)?.bytes.length ?? 0
    cache.delete(key)
  }
  function keep(key: string, asset: Asset): void {
    if (asset.bytes.length > capacity) return
    remove(key)
    for (const oldest of cache.keys()) {
      if (size + asset.bytes.length <= capacity) break
      remove(oldest)
    }
    cache.set(key, asset)
    size += asset.bytes.length
  }
  async function read(token: string, path: string): Promise<Asset> {
    const key = `${token}/${path}`
    const known = cache.get(key)
    if (known) {
      await invoke('extensions_frame_asset', { token, path: PROBE })
      // The file is put into the cache again, as it may have been removed meanwhile.
      keep(key, known)
      return known
    }
    const answer = (await invoke('extensions_frame_asset', { token, path })) as Record<string, unknown>
    const { bytes, mime } = answer
    if (typeof bytes !== 'string' || typeof mime !== 'string') throw new Error('Invalid frame asset')
    const asset = withoutCalls({ bytes: Buffer.from(bytes, 'base64'), mime })
    keep(key, asset)
    return asset
  }

  const answer: SchemeHandler = async request => {
    const asked = parseExtensionAssetUrl(request.url)
    const missing = () => new Response('Not found', { status: 404, headers: HEADERS })
    // The browser asks each embedded page for an icon, which isn't shown anywhere.
    if (!asked || asked.path === 'favicon.ico') return missing()
    try {
      const { bytes, mime } = await read(asked.token, asked.path)
      return new Response(bytes, {
        headers: { ...HEADERS, 'access-control-allow-origin': '*', 'content-type': mime },
      })
    } catch {
      clear()
      return missing()
    }
  }
  return Object.assign(answer, { clear })
}

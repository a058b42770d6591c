import { PLAIN_ORIGIN } from './app-identity.ts'
import { answerWith, toWebRequest } from './http-answers.ts'
import {
  browserPolicy,
  BUS_HOST,
  findFilePlace,
  FRAME_POLICY,
  schemeAddress,
  schemeOfHost,
} from './private-addresses.ts'
import type { PrivateRequest, ShellServer } from './shell-server.ts'
import type { Scheme, SchemeHandler } from './types.ts'
import type { BrowserWindow } from './window.ts'

const shared = { 'cross-origin-resource-policy': 'cross-origin' }
const readable = { ...shared, 'access-control-allow-origin': '*' }
const isolating = { 'cross-origin-embedder-policy': 'require-corp' }

/** Without an isolated web app the page gets the same policy that the browser sets for one. */
const plainForm = {
  ...readable,
  ...isolating,
  'cross-origin-opener-policy': 'same-origin',
  'content-security-policy': browserPolicy(
    [
      "default-src 'self'",
      "script-src 'self' 'wasm-unsafe-eval'",
      "style-src 'self' 'unsafe-inline'",
      'img-src * data: blob:',
      'media-src * data: blob:',
      "font-src 'self' data: blob:",
      "connect-src 'self' https: wss: ws: data: blob:",
      "worker-src 'self'",
      FRAME_POLICY,
      "object-src 'none'",
      "base-uri 'none'",
      "require-trusted-types-for 'script'",
    ].join('; '),
    PLAIN_ORIGIN,
  ),
}

/**
 * The page that the window shows while it is being prepared, if it is no isolated web app. The browser may reload it at any time,
 * and prepares nothing until a running request is answered.
 */
const WAITING_PAGE =
  '<!doctype html><meta http-equiv="refresh" content="1"><title>Orvo</title><body style="background:#18181b">'

/** Handles intercepted requests: the page's message stream and the private schemes. */
export function answerPrivately(
  server: ShellServer,
  schemes: Record<Scheme, SchemeHandler>,
  pageOrigin: string,
  windowOf: (frame: string) => BrowserWindow | undefined,
): (request: PrivateRequest) => void {
  function openBus({ path, frame, response }: PrivateRequest): void {
    const query = new URL(path, 'http://bus').searchParams
    const page = query.get('page')
    const window = windowOf(frame)
    if (!window || !page) response.writeHead(403, readable).end()
    else if (!window.pageLink(page).open(response, Number(query.get('from'))))
      response.writeHead(410, readable).end()
  }

  async function answer({ host, path, from, request, response }: PrivateRequest): Promise<void> {
    const found = schemeOfHost(host)
    if (!found) return void response.writeHead(404).end()
    const { scheme, authority } = found
    if (scheme === 'app') {
      // In an isolated web app the page has another origin, and nothing else may load its files from here.
      if (pageOrigin !== PLAIN_ORIGIN) response.writeHead(404).end()
      else if (server.holdsPages && request.headers.accept?.startsWith('text/html'))
        response.writeHead(200, { ...plainForm, 'content-type': 'text/html' }).end(WAITING_PAGE)
      else await server.servePage(request, response, path, from, plainForm)
      return
    }
    if (scheme === 'file') {
      const location = findFilePlace(host, path, request.headers['x-orvo-document'] === 'true')
      if (location) return void response.writeHead(307, { location, 'cache-control': 'no-store' }).end()
    }
    const asked = toWebRequest(request, response, `${scheme}://${authority}${path}`)
    for (const name of ['origin', 'referer']) {
      const url = asked.headers.get(name)
      if (url && url !== 'null') asked.headers.set(name, schemeAddress(url, pageOrigin))
    }
    const answered = await schemes[scheme](asked, from)
    const policy = answered.headers.get('content-security-policy')
    await answerWith(response, answered, {
      ...(scheme === 'asset' && from.kind === 'window' ? readable : scheme === 'orvo-ext' ? shared : {}),
      // A frame in our page must have the same embedder policy as the page.
      ...(scheme === 'orvo-ext' ? isolating : {}),
      ...(policy ? { 'content-security-policy': browserPolicy(policy, `https://${host}`) } : {}),
    })
  }

  return request => {
    if (request.host === BUS_HOST) return openBus(request)
    answer(request).catch(error => {
      console.error(`[window] request to ${request.host} failed:`, error)
      if (!request.response.headersSent) request.response.writeHead(500)
      request.response.end()
    })
  }
}

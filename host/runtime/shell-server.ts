import { randomBytes } from 'node:crypto'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo, Server as Listener } from 'node:net'
import { SHELL_HOST } from './app-identity.ts'
import { ICON, MANIFEST } from './application-manifest.ts'
import { DevServer } from './dev-server.ts'
import { FirstAnswers } from './first-answers.ts'
import { answerWith, toWebRequest } from './http-answers.ts'
import { FRAME_POLICY } from './private-addresses.ts'
import type { Initiator, ReadyFile, SchemeHandler } from './types.ts'

/** An empty page of our origin, used for setting the zoom. */
export const ZOOM_PATH = '/orvo-zoom'

export interface PrivateRequest {
  host: string
  path: string
  from: Initiator
  /** The browser's id of the frame. */
  frame: string
  request: IncomingMessage
  response: ServerResponse
}

/**
 * The host's only server, reachable only from this computer. It serves the page's files; requests for private addresses need a
 * secret that only the interception adds.
 */
export class ShellServer {
  readonly secret = randomBytes(24).toString('hex')
  port = 0
  answerPrivate: (request: PrivateRequest) => void = ({ response }) => response.writeHead(404).end()

  /**
   * Sends the response headers before the window is ready, so that the browser can already start the page's process. Not possible
   * while the application is being installed.
   */
  beginsEarly = false

  private readonly first: FirstAnswers
  private readonly server: Server
  private readonly development: DevServer | null
  private gate: Promise<void> = Promise.resolve()
  private holds = 0

  constructor(
    private readonly app: SchemeHandler,
    devUrl: string | undefined,
    readAsset: (path: string) => Promise<ReadyFile | null> = async () => null,
  ) {
    this.first = new FirstAnswers(readAsset)
    this.development = devUrl ? new DevServer(devUrl) : null
    this.server = createServer((request, response) => {
      this.handle(request, response).catch(error => {
        console.error('[window] request failed:', error)
        if (!response.headersSent) response.writeHead(500)
        response.end()
      })
    })
    this.server.on('upgrade', (request, socket, head) => {
      if (this.development && request.headers.host?.split(':')[0] === SHELL_HOST)
        this.development.passUpgrade(request, socket, head)
      else socket.destroy()
    })
  }

  /** Takes over a port from `openPort`. */
  listen(port: Listener): void {
    this.port = (port.address() as AddressInfo).port
    this.server.listen(port)
  }

  /** Holds back pages until the returned function is called, as a page must not start without its bridge. */
  holdPages(): () => void {
    let release!: () => void
    const held = new Promise<void>(resolve => (release = resolve))
    const before = this.gate
    this.gate = before.then(() => held)
    this.holds++
    let isHeld = true
    return () => {
      if (isHeld) this.holds--
      isHeld = false
      release()
    }
  }
  get holdsPages(): boolean {
    return this.holds > 0
  }

  /** Begins to read the page's first files. Called while the browser starts. */
  prepare(read: () => Promise<ReadyFile[]>): void {
    // Files that can't be read now are served normally later.
    if (!this.development) this.first.prepare(read).catch(() => {})
  }

  close(): void {
    this.server.closeAllConnections()
    this.server.close()
  }

  private async handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { headers, url = '/' } = request
    if (headers['x-orvo-secret'] === this.secret) {
      const [kind, origin] = String(headers['x-orvo-from']).split(' ', 2)
      this.answerPrivate({
        host: String(headers['x-orvo-host']),
        path: url,
        from: { kind: kind as Initiator['kind'], origin: origin ?? '' },
        frame: String(headers['x-orvo-frame']),
        request,
        response,
      })
      return
    }
    // Only web pages that try to reach this server use another host name.
    if (headers.host?.split(':')[0] !== SHELL_HOST) {
      response.writeHead(403).end()
      return
    }
    const policy = { 'content-security-policy': FRAME_POLICY }
    await this.servePage(request, response, url, { kind: 'window', origin: 'app://bundle' }, policy)
  }

  async servePage(
    request: IncomingMessage,
    response: ServerResponse,
    path: string,
    from: Initiator,
    extra: Record<string, string> = {},
  ): Promise<void> {
    if (path === '/.well-known/manifest.webmanifest' || path === '/manifest.webmanifest') {
      response.writeHead(200, { 'content-type': 'application/manifest+json' }).end(MANIFEST)
      return
    }
    if (path === ZOOM_PATH) {
      response
        .writeHead(200, { 'content-type': 'text/html', ...extra })
        .end('<!doctype html><title>Orvo</title>')
      return
    }
    const answer = () => this.app(toWebRequest(request, response, `app://bundle${path}`), from)
    const isWhole = request.method === 'GET' && !request.headers.range && from.kind === 'window'
    const giveReady = (gate: Promise<void> | null = this.gate) =>
      isWhole && this.first.give(response, path, extra, gate)
    if (this.beginsEarly && this.holdsPages && path === '/' && !this.development) {
      if (await giveReady()) return
      const early = await answer()
      response.writeHead(early.status, { ...Object.fromEntries(early.headers), ...extra })
      response.flushHeaders()
      await this.gate
      response.end(await early.text())
      return
    }
    // Scripts and styles only run once the document has come, so they need not wait for the gate.
    if (path.startsWith('/assets/') && !this.development && (await giveReady(null))) return
    // The browser needs the icon before it opens the window.
    if (path !== ICON) {
      await this.gate
      if (this.development) return this.development.pass(request, response, path, extra)
      if (await giveReady()) return
    }
    await answerWith(response, await answer(), extra)
  }
}

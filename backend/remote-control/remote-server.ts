import { createServer, type Server as SecureServer, type ServerOptions } from 'node:https'
import { createServer as createListener, type Server, type Socket } from 'node:net'
import { REMOTE_SOCKET_PATH } from '@shared/remote-control/handshake.ts'
import { WebSocket, WebSocketServer } from 'ws'
import type { Certificate } from './certificate.ts'
import { type Doorkeeper, LAST_WORD_MS, serveSocket } from './device-socket.ts'
import { PageServer } from './page-server.ts'

const MAX_MESSAGE = 4 * 1024 * 1024
/**
 * How many connections an address may have. A browser opens up to six, and a phone may come back before its old ones have ended.
 */
const MAX_OF_ADDRESS = 24
/**
 * How many connections there may be without a sign-in, from all addresses together. If there are more, the oldest is closed,
 * because the newest may belong to a paired phone.
 */
const MAX_UNKNOWN = 120
/** How long a connection may take to begin. That needs only a few packets. */
const HEAD_MS = 5000

export interface ServerPlace {
  addresses: readonly string[]
  names: readonly string[]
  port: number
  /** Returns the certificate of an address. Each has its own, which stays the same in whatever other networks the computer is. */
  certify: (address: string) => Certificate
}

const nameOf = ({ remoteAddress, remotePort }: Socket) => `${remoteAddress} ${remotePort}`

const TIMES: ServerOptions = {
  handshakeTimeout: HEAD_MS,
  headersTimeout: HEAD_MS,
  requestTimeout: 30_000,
  connectionsCheckingInterval: 1000,
}

/** Gives other devices the page, and connects them to the backend. Listens only at the given addresses. */
export class RemoteServer {
  private readonly page: PageServer
  private readonly secure: SecureServer[] = []
  private readonly sockets: WebSocketServer
  private readonly listeners: Server[] = []
  private readonly open = new Map<string, Set<Socket>>()
  private readonly unknown = new Map<string, Socket>()

  constructor(
    readonly place: ServerPlace,
    pageFolder: string,
    door: Doorkeeper,
  ) {
    this.page = new PageServer(pageFolder)
    this.sockets = new WebSocketServer({
      noServer: true,
      path: REMOTE_SOCKET_PATH,
      maxPayload: MAX_MESSAGE,
      verifyClient: ({ origin, req }: { origin: string; req: { headers: { host?: string } } }) =>
        this.isOwn(req.headers.host) && origin === `https://${req.headers.host}`,
    })
    this.sockets.on('connection', (socket, { headers, socket: connection }) => {
      const enter: Doorkeeper['enter'] = (...given) => {
        this.unknown.delete(nameOf(connection))
        return door.enter(...given)
      }
      serveSocket(socket, `https://${headers.host}`, connection.remoteAddress ?? '', { ...door, enter })
    })
    this.sockets.on('error', () => {})
  }
  private secureServer(certificate: Certificate): SecureServer {
    const secure = createServer({ ...certificate, ...TIMES }, (request, response) => {
      // Refuses requests for other host names. Somebody else's domain could point to this computer, and its pages would then have
      // access.
      if (!this.isOwn(request.headers.host)) return void response.writeHead(421).end()
      this.page.answer(request, response).catch(() => response.destroy())
    })
    secure.on('upgrade', (request, socket, head) =>
      this.sockets.handleUpgrade(request, socket, head, opened =>
        this.sockets.emit('connection', opened, request),
      ),
    )
    secure.on('tlsClientError', (_, socket) => socket.destroy())
    // Node.js checks time limits only after the event "listening". This server never sends it, because another server accepts its
    // connections, so it is sent here.
    secure.emit('listening')
    return secure
  }
  private isOwn(host = ''): boolean {
    return this.place.names.some(name => host === `${name}:${this.place.port}`)
  }

  async listen(): Promise<void> {
    try {
      for (const address of this.place.addresses) await this.listenOn(address)
    } catch (error) {
      this.close()
      throw error
    }
  }
  private async listenOn(address: string): Promise<void> {
    const secure = this.secureServer(this.place.certify(address))
    this.secure.push(secure)
    const listener = createListener(socket => this.accept(socket, secure))
    this.listeners.push(listener)
    await new Promise<void>((resolve, reject) => {
      listener.once('error', reject)
      listener.listen(this.place.port, address, resolve)
    })
  }
  private accept(socket: Socket, secure: SecureServer): void {
    const from = socket.remoteAddress ?? ''
    const others = this.open.get(from) ?? new Set()
    socket.on('error', () => {})
    if (others.size >= MAX_OF_ADDRESS) return void socket.destroy()
    this.open.set(from, others.add(socket))
    const name = nameOf(socket)
    this.unknown.set(name, socket)
    for (const [oldest, connection] of this.unknown) {
      if (this.unknown.size <= MAX_UNKNOWN) break
      this.unknown.delete(oldest)
      connection.destroy()
    }
    socket.on('close', () => {
      this.unknown.delete(name)
      others.delete(socket)
      if (!others.size) this.open.delete(from)
    })
    secure.emit('connection', socket)
  }
  close(): void {
    for (const listener of this.listeners) listener.close()
    for (const secure of this.secure) secure.close()
    this.sockets.close()
    // Connections that are being closed stay for a moment, because the device still has to get the reason.
    for (const client of this.sockets.clients) if (client.readyState === WebSocket.OPEN) client.terminate()
    const end = () => [...this.open.values()].forEach(all => all.forEach(socket => socket.destroy()))
    setTimeout(end, LAST_WORD_MS).unref()
  }
}

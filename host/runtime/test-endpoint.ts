import { randomBytes } from 'node:crypto'
import type { AddressInfo } from 'node:net'
import type { BrowserPipe, Message } from './browser/browser-pipe.ts'

interface Client {
  root: string
  sessions: Set<string>
  send: (message: Message) => void
}

/**
 * Lets a test drive the same browser through a WebSocket. Messages must keep the pipe's order: test tools hang if a response and
 * an event are swapped.
 */
export async function openTestEndpoint(pipe: BrowserPipe): Promise<string> {
  const { WebSocketServer } = await import('ws')
  // Any web page can connect to local ports, so the path is secret.
  const path = `/${randomBytes(16).toString('hex')}`
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0, path })
  await new Promise(resolve => server.on('listening', resolve))

  const clients = new Set<Client>()
  pipe.intercept = message => {
    const { sessionId } = message
    if (!sessionId) return false
    for (const client of clients) {
      if (!client.sessions.has(sessionId)) continue
      if (message.method === 'Target.attachedToTarget')
        client.sessions.add((message.params as { sessionId: string }).sessionId)
      client.send({ ...message, sessionId: sessionId === client.root ? undefined : sessionId })
      return true
    }
    return false
  }

  server.on('connection', socket => {
    const early: Message[] = []
    let client: Client | null = null
    const send = (message: Message) =>
      // Test tools don't know the target type "app" of installed applications.
      socket.send(JSON.stringify(message).replaceAll('"type":"app"', '"type":"page"'))
    function forward({ id, method, params, sessionId }: Message): void {
      pipe.forward({ method, params, sessionId: sessionId ?? client!.root }, ({ error, result = {} }) =>
        send({ id, sessionId, ...(error ? { error } : { result }) }),
      )
    }
    pipe.forward({ method: 'Target.attachToBrowserTarget', params: {} }, ({ result }) => {
      if (!result) return socket.close()
      const root = String(result.sessionId)
      client = { root, sessions: new Set([root]), send }
      clients.add(client)
      early.forEach(forward)
    })
    socket.on('message', data => {
      const message = JSON.parse((data as Buffer).toString()) as Message
      if (client) forward(message)
      else early.push(message)
    })
    socket.on('close', () => {
      if (!client) return
      clients.delete(client)
      pipe.root.post('Target.detachFromTarget', { sessionId: client.root })
    })
  })
  void pipe.exited.then(() => server.close())
  return `ws://127.0.0.1:${(server.address() as AddressInfo).port}${path}`
}

import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import {
  createServer,
  type IncomingMessage,
  request as ask,
  type Server,
  type ServerResponse,
} from 'node:http'
import { request as askSecurely } from 'node:https'
import type { AddressInfo } from 'node:net'
import type { McpServer } from '@agentclientprotocol/sdk'
import { isFromAgent } from './program-address.ts'

interface Target {
  url: string
  headers: Record<string, string>
  getToken: () => Promise<string | null>
  /** Called when the server has refused a request because of its token. */
  onRefused: () => void
}

/**
 * Offers MCP servers with a sign-in at addresses on localhost. Agents take an address and its headers only when they start, but a
 * token ends while they run. So each request gets its token here.
 */
export class SignedAddresses {
  private readonly key = `Bearer ${randomBytes(24).toString('hex')}`
  private readonly targets = new Map<string, Target>()
  private door: Promise<Server> | undefined

  async offer(name: string, target: Target): Promise<McpServer> {
    this.targets.set(name, target)
    const { port } = (await (this.door ??= this.open())).address() as AddressInfo
    const url = `http://127.0.0.1:${port}/${encodeURIComponent(name)}`
    return { type: 'http', name, url, headers: [{ name: 'Authorization', value: this.key }] }
  }
  private async open(): Promise<Server> {
    const door = createServer(
      (request, response) =>
        void this.pass(request, response).catch(() => {
          if (!response.headersSent) response.writeHead(502)
          response.end()
        }),
    )
    await once(door.listen(0, '127.0.0.1').unref(), 'listening')
    return door
  }
  private async pass(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const target = this.targets.get(decodeURIComponent(request.url!.slice(1)))
    if (!isFromAgent(request, this.key) || !target) return void response.writeHead(401).end()
    const { authorization: _, connection: __, host: ___, ...headers } = request.headers
    const token = await target.getToken()
    const send = target.url.startsWith('https:') ? askSecurely : ask
    const further = send(target.url, {
      method: request.method,
      headers: { ...headers, ...target.headers, ...(token && { authorization: `Bearer ${token}` }) },
    })
    response.once('close', () => further.destroy())
    request.pipe(further)
    const [answer] = (await once(further, 'response')) as [IncomingMessage]
    if (answer.statusCode === 401) target.onRefused()
    response.writeHead(answer.statusCode!, answer.headers)
    answer.pipe(response)
  }
}

import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'
import type { McpServer } from '@agentclientprotocol/sdk'
import { sendLongRequest } from '../../network.ts'
import { isFromAgent } from './program-address.ts'

/**
 * Headers that are valid only for the connection to Orvo, such as the key and the body's compression. The connection to the MCP
 * server gets its own.
 */
const CONNECTION_HEADERS =
  /^(authorization|connection|host|transfer-encoding|accept-encoding|content-(encoding|length))$/
const passedOn = (headers: readonly [name: string, value: string | string[] | undefined][]) =>
  headers.flatMap(([name, value]) =>
    value === undefined || CONNECTION_HEADERS.test(name) ? [] : [[name, String(value)] as const],
  )

interface Target {
  url: string
  headers: Record<string, string>
  getToken: () => Promise<string | null>
  /** Called when the server has refused a request because of its token. */
  onRefused: () => void
}

/**
 * Offers MCP servers with a sign-in at addresses on localhost. Agents read an address and its headers only when they start, but an
 * access token expires while they run. So Orvo adds the current token to each request here.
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
    const token = await target.getToken()
    const left = new AbortController()
    response.once('close', () => left.abort())
    const hasBody = request.method !== 'GET' && request.method !== 'HEAD'
    const answer = await sendLongRequest(target.url, {
      method: request.method,
      headers: {
        ...Object.fromEntries(passedOn(Object.entries(request.headers))),
        ...target.headers,
        ...(token && { authorization: `Bearer ${token}` }),
      },
      // A redirect could send the token to another server.
      redirect: 'manual',
      signal: left.signal,
      ...(hasBody && { body: await buffer(request) }),
    })
    if (answer.status === 401) target.onRefused()
    response.writeHead(answer.status, Object.fromEntries(passedOn([...answer.headers])))
    response.flushHeaders()
    if (answer.body) await pipeline(Readable.fromWeb(answer.body as ReadableStream), response)
    else response.end()
  }
}

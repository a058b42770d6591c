/*
 * Relays HTTP requests and WebSocket upgrades to the server at `url`. Both paths rewrite the
 * headers with the same helper, so that server sees its own host and origin instead of the page's.
 * Bodies are piped in both directions, not collected first.
 */
import { type IncomingMessage, request as httpRequest, type ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'

/** Forwards the page's requests to the development server, so that the page keeps its origin and policies. */
export class DevServer {
  constructor(private readonly url: string) {}

  private headers(request: IncomingMessage): Record<string, string | string[] | undefined> {
    const { host } = new URL(this.url)
    const { origin, ...headers } = request.headers
    // Node gives header names in lower case, so this one prefix test is enough.
    for (const name of Object.keys(headers)) if (name.startsWith('x-orvo-')) delete headers[name]
    return { ...headers, host, ...(origin ? { origin: this.url } : {}) }
  }

  pass(
    request: IncomingMessage,
    response: ServerResponse,
    path: string,
    extra: Record<string, string>,
  ): Promise<void> {
    return new Promise((resolve, reject) => {
      const { method } = request
      const passed = httpRequest(new URL(path, this.url), { method, headers: this.headers(request) })
      passed.on('response', answer => {
        // `extra` is spread last, so its headers replace those of the same name in the answer.
        response.writeHead(answer.statusCode ?? 502, { ...answer.headers, ...extra })
        answer.pipe(response)
        // "close" also comes when the client leaves early; destroying the answer then ends the
        // transfer, and the promise still resolves.
        response.on('close', () => {
          answer.destroy()
          resolve()
        })
      })
      passed.on('error', reject)
      request.pipe(passed)
    })
  }

  /** Forwards the WebSocket through which the development server reports changes. */
  passUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    const passed = httpRequest(new URL(request.url ?? '/', this.url), {
      headers: { ...this.headers(request), origin: this.url },
    })
    passed.on('upgrade', (answer, far, farHead) => {
      const lines = Object.entries(answer.headers).map(([name, value]) => `${name}: ${String(value)}`)
      socket.write(`HTTP/1.1 101 Switching Protocols\r\n${lines.join('\r\n')}\r\n\r\n`)
      // Bytes that arrived together with either side's handshake aren't emitted by the streams
      // again, so they are written before piping starts.
      if (farHead.length) socket.write(farHead)
      if (head.length) far.write(head)
      far.pipe(socket).pipe(far)
      far.on('error', () => socket.destroy())
      socket.on('error', () => far.destroy())
    })
    // An ordinary response means that the upgrade was refused.
    passed.on('response', () => socket.destroy())
    passed.on('error', () => socket.destroy())
    socket.on('error', () => passed.destroy())
    passed.end()
  }
}

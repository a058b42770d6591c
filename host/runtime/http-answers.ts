import type { IncomingMessage, ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'

/** Headers that the interception adds; those sent by pages are removed. */
const ADDED = new Set(['x-orvo-secret', 'x-orvo-host', 'x-orvo-from', 'x-orvo-frame', 'host'])

/** Converts a request of Node's HTTP server to a standard `Request`, which is aborted when the client disconnects. */
export function toWebRequest(request: IncomingMessage, response: ServerResponse, url: string): Request {
  const gone = new AbortController()
  response.on('close', () => gone.abort())
  const headers = new Headers()
  for (const [name, value] of Object.entries(request.headers)) {
    if (!ADDED.has(name)) headers.set(name, String(value))
  }
  const hasBody = request.method !== 'GET' && request.method !== 'HEAD'
  return new Request(url, {
    method: request.method,
    headers,
    signal: gone.signal,
    ...(hasBody ? { body: Readable.toWeb(request) as unknown as BodyInit, duplex: 'half' } : {}),
  } as RequestInit)
}

export async function answerWith(
  response: ServerResponse,
  answer: Response,
  extra: Record<string, string> = {},
): Promise<void> {
  response.writeHead(answer.status, { ...Object.fromEntries(answer.headers), ...extra })
  if (!answer.body) {
    response.end()
    return
  }
  // A client that disconnects is no error.
  await pipeline(Readable.fromWeb(answer.body as ReadableStream), response).catch(() => response.destroy())
}

/*
 * Sends JSON-RPC messages to an MCP server as HTTP posts and reads the answers, which come either
 * as one JSON text or as a stream of events. A request takes the next id, posts, and picks its
 * reader by the content type; a notification carries no id, and the body of its response is
 * dropped. Posts share the session id: a response may bring one in its header, and later posts
 * send it back. Both readers draw on the same generator, which limits the length.
 */
import { sendRequest } from '../../network.ts'

const MAX_ANSWER = 8 * 1024 * 1024
const PROTOCOL = '2025-06-18'

/** Thrown when the server wants the person to sign in (status 401). */
export class SignInNeeded extends Error {
  constructor(
    /** The `WWW-Authenticate` header, which tells where to sign in. */
    readonly challenge: string | null,
  ) {
    super('The server wants you to sign in.')
  }
}

interface Answer {
  id?: unknown
  result?: unknown
  error?: { message?: unknown }
}
const parseAnswer = (text: string): Answer => {
  const message = JSON.parse(text) as Answer | Answer[]
  // Of a batch, only the first entry counts. An empty one becomes `{}`, so that its fields can
  // still be read.
  return Array.isArray(message) ? (message[0] ?? {}) : message
}

/** Reads the text of a response in pieces. Throws if it is too long. */
async function* readText({ body }: Response): AsyncGenerator<string> {
  const decoder = new TextDecoder()
  let length = 0
  for await (const chunk of (body ?? []) as AsyncIterable<Uint8Array>) {
    length += chunk.length
    // Counts bytes before decoding, over the whole response: 8,388,608 pass, one more throws. In a
    // stream of events, the events add up.
    if (length > MAX_ANSWER) throw new Error('The server sends more than anybody could read.')
    // A character can be split between two chunks. With `stream`, the decoder holds back its first
    // bytes until the rest arrives.
    yield decoder.decode(chunk, { stream: true })
  }
}
export async function readWhole(response: Response): Promise<string> {
  let text = ''
  for await (const part of readText(response)) text += part
  return text
}
/** Waits for the response to a request in a stream of events. */
async function readEvents(response: Response, id: number): Promise<Answer> {
  let text = ''
  for await (const part of readText(response)) {
    text += part
    const events = text.split(/\r?\n\r?\n/)
    // The last piece has no blank line after it yet, so it waits for more text. For example,
    // `data: {"id":1}`, a blank line and `data: {"i` give one event, and `data: {"i` is kept.
    text = events.pop()!
    for (const event of events) {
      const data = event
        .split(/\r?\n/)
        .flatMap(line => /^data: ?(.*)$/.exec(line)?.[1] ?? [])
        .join('\n')
      const answer = data ? parseAnswer(data) : {}
      // Other messages may come before the answer and are skipped. The comparison is strict, so an
      // id of "1" doesn't match 1.
      if (answer.id === id) return answer
    }
  }
  throw new Error('The server ended its answer too early.')
}

export class HttpExchange {
  private lastId = 0
  private session: string | null = null

  constructor(
    private readonly url: string,
    private readonly headers: Record<string, string>,
    private readonly signal: AbortSignal,
  ) {}

  private async post(message: object): Promise<Response> {
    const response = await sendRequest(this.url, {
      method: 'POST',
      // Redirects aren't followed, because another server would get the keys.
      redirect: 'manual',
      signal: this.signal,
      headers: {
        ...this.headers,
        'content-type': 'application/json',
        accept: 'application/json, text/event-stream',
        'mcp-protocol-version': PROTOCOL,
        ...(this.session && { 'mcp-session-id': this.session }),
      },
      body: JSON.stringify({ jsonrpc: '2.0', ...message }),
    })
    // Runs before the status is checked, so a refusal can also set the session. Without the
    // header, the known one stays.
    this.session = response.headers.get('mcp-session-id') ?? this.session
    if (response.ok) return response
    void response.body?.cancel()
    if (response.status === 401) throw new SignInNeeded(response.headers.get('www-authenticate'))
    const place = response.headers.get('location')
    if (place) throw new Error(`The server has moved to ${new URL(place, this.url).origin}. Change its URL.`)
    // The status text may be empty, and `trim` then removes the space after the number.
    throw new Error(`The server answered ${response.status} ${response.statusText}`.trim())
  }
  async request<Result>(method: string, params: object): Promise<Result> {
    // Counted up before the first await, so requests at the same time get different ids.
    const id = ++this.lastId
    const response = await this.post({ id, method, params })
    const isStream = response.headers.get('content-type')?.includes('text/event-stream')
    const { error, result } = isStream
      ? await readEvents(response, id)
      : parseAnswer(await readWhole(response))
    void response.body?.cancel().catch(() => {})
    if (error)
      throw new Error(
        typeof error.message === 'string' ? error.message : 'The server refused without a reason.',
      )
    return result as Result
  }
  async notify(method: string): Promise<void> {
    const response = await this.post({ method })
    void response.body?.cancel()
  }
  /** Ends the session at the server, if there is one. */
  close(): void {
    if (!this.session) return
    const headers = { ...this.headers, 'mcp-session-id': this.session }
    // Has a time limit of its own, because the signal of the exchange may already be aborted when
    // it is closed.
    const signal = AbortSignal.timeout(5000)
    sendRequest(this.url, { method: 'DELETE', redirect: 'manual', headers, signal }).catch(() => {})
  }
}

import { randomBytes, randomInt } from 'node:crypto'
import { encodeEvent, type Reply } from '@shared/backend-frames.ts'
import { toErrorMessage } from '@shared/errors.ts'
import {
  BEAT,
  type DeviceKey,
  REFUSED,
  type RemoteAnswer,
  type RemoteClient,
  type RemotePart,
  type RemoteReminder,
  type RemoteRequest,
} from '@shared/remote-control/handshake.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import type { WebSocket } from 'ws'
import type { Client } from '../clients.ts'
import type { TellPage } from '../service.ts'
import type { KeptAnswers } from './kept-answers.ts'
import { isSignedBy, readClient, readDeviceKey } from './pairing.ts'

const SIGN_IN_MS = 10_000
export const LAST_WORD_MS = 1000
/** How often the device is asked if it is still there. A phone that leaves the network doesn't close its connection. */
const PING_MS = 20_000
/** If a message comes after a longer silence than this, it may be outdated. */
const FRESH_MS = 5000
/** Longest message that is accepted before a device has signed in. */
const MAX_GREETING = 4096
/**
 * How much data may wait for a device, and how much of its own may wait here. If there is more, the device is disconnected, and
 * can connect again.
 */
const MAX_WAITING = 16 * 1024 * 1024
/** Limit for the parts of a device's long requests that are still incomplete. */
const MAX_BEGUN = 64 * 1024 * 1024
/** Memory that a message needs in addition to its text. */
const OF_MESSAGE = 1024
/** How many requests of a device are handled at the same time. A page never makes nearly as many. */
const MAX_REQUESTS = 500
/** Code that closes a connection and means "try again later". After the code REFUSED, a device would delete its pairing. */
const TRY_AGAIN = 1013

export interface KnownDevice {
  id: string
  key: DeviceKey
}
export interface Doorkeeper {
  find(id: string): KnownDevice | undefined
  /** Adds a device if it knows the secret of the pairing link. Null if it doesn't. */
  redeem(
    proof: string,
    nonce: string,
    origin: string,
    key: DeviceKey,
    client: RemoteClient,
  ): KnownDevice | null
  /** Asks the person if a device may be added. `from` is its address in the network. */
  ask(
    key: DeviceKey,
    client: RemoteClient,
    number: string,
    from: string,
    gone: AbortSignal,
  ): Promise<KnownDevice | null>
  /** Called when a device has connected. Returns a function to call when it is gone. */
  enter(client: Client, tell: TellPage, leave: () => void): () => void
  answer(name: string, payload: unknown, from: Client): Promise<Reply>
  kept: KeptAnswers
}

function toMessage(event: string, payload: unknown): string | Buffer {
  const [line, data] = encodeEvent(event, payload) as [string, Uint8Array?]
  if (!data) return line
  const head = Buffer.from(line)
  const size = Buffer.alloc(4)
  size.writeUInt32BE(head.length)
  return Buffer.concat([size, head, data])
}

/** Handles the connection of a page on another device. The page has to prove who it is. After that, its requests are answered. */
export function serveSocket(socket: WebSocket, origin: string, from: string, door: Doorkeeper): void {
  const nonce = randomBytes(32).toString('base64')
  const gone = new AbortController()
  let client: Client | undefined
  let leave: (() => void) | undefined
  let isGreeted = false
  let requests = 0
  let waiting = 0
  function send(message: string | Buffer): void {
    if (socket.bufferedAmount > MAX_WAITING) socket.terminate()
    else socket.send(message)
  }
  const say = (answer: RemoteAnswer) => send(JSON.stringify(answer))
  function hangUp(code: number): void {
    socket.close(code)
    // Ends the connection after a while, because the other side may not close it.
    setTimeout(() => socket.terminate(), LAST_WORD_MS).unref()
  }
  const refuse = () => hangUp(REFUSED)
  // Closes the connection if nobody signs in. The code isn't REFUSED, because a paired phone may only be late after it was
  // locked.
  const limit = setTimeout(hangUp, SIGN_IN_MS, TRY_AGAIN)

  async function findDevice(greeting: unknown): Promise<KnownDevice | null> {
    if (!isPlainRecord(greeting)) return null
    const { ask, device: id, pair, signature } = greeting
    if (typeof id === 'string' && typeof signature === 'string') {
      const device = door.find(id)
      return device && isSignedBy(device, signature, nonce, origin) ? device : null
    }
    const asked = isPlainRecord(pair) ? pair : isPlainRecord(ask) ? ask : {}
    const key = readDeviceKey(asked.key)
    if (!key) return null
    const about = readClient(asked.client)
    if (asked === pair) return door.redeem(String(asked.proof), nonce, origin, key, about)
    clearTimeout(limit)
    // Divides the number into two groups, which are easier to compare with those on the phone.
    const number = String(randomInt(1e6)).padStart(6, '0').replace(/...$/, ' $&')
    say({ number })
    return door.ask(key, about, number, from, gone.signal)
  }
  async function greet(text: string): Promise<void> {
    if (isGreeted || text.length > MAX_GREETING) return refuse()
    isGreeted = true
    const device = await findDevice(JSON.parse(text))
    clearTimeout(limit)
    if (!device || gone.signal.aborted) return refuse()
    client = { device: device.id }
    say({ ready: { device: device.id } })
    leave = door.enter(client, (event, payload) => send(toMessage(event, payload)), refuse)
  }
  let heardAt = Date.now()
  let confirmation: Promise<void> | null = null
  /**
   * Holds back requests after a silence, until the page has answered a ping. The network may deliver a request late that the page
   * has already given up. The next thing to arrive is then the end of the connection.
   */
  function confirm(): Promise<void> | null {
    const isLate = Date.now() - heardAt > FRESH_MS
    heardAt = Date.now()
    if (!isLate || confirmation) return confirmation
    const mark = randomBytes(8)
    confirmation = new Promise(resolve => {
      const hear = (data: Buffer) => {
        if (!data.equals(mark)) return
        socket.off('pong', hear)
        confirmation = null
        resolve()
      }
      socket.on('pong', hear)
    })
    socket.ping(mark)
    return confirmation
  }
  async function take(text: string): Promise<void> {
    if (!client) return greet(text)
    const size = text.length + OF_MESSAGE
    waiting += size
    // A device that answers no ping could otherwise fill the memory with requests that are held back.
    if (waiting > MAX_WAITING) return socket.terminate()
    await confirm()
    waiting -= size
    if (text === BEAT) return send(BEAT)
    const message = JSON.parse(text) as RemoteRequest | RemoteReminder | RemotePart
    const request = 'part' in message ? join(message) : message
    if (request) await reply(request, client)
  }
  /** Incomplete long requests, by their ids. */
  const begun = new Map<number, string>()
  /** Adds a part to a long request, and asks for the next one. Returns the request when it is complete. */
  function join({ id, part, isLast }: RemotePart): RemoteRequest | null {
    const text = (begun.get(id) ?? '') + part
    begun.delete(id)
    if (isLast) return JSON.parse(text) as RemoteRequest
    const others = [...begun.values()].reduce((sum, { length }) => sum + length, 0)
    if (others + text.length > MAX_BEGUN) say({ id, error: 'This is too large to be sent from here.' })
    else {
      begun.set(id, text)
      say({ id, more: true })
    }
    return null
  }
  async function reply(request: RemoteRequest | RemoteReminder, from: Client): Promise<void> {
    const { id } = request
    if (requests >= MAX_REQUESTS)
      return say({ id, error: 'Too much is asked at once. Try again in a moment.' })
    requests++
    const answer = await find(request, from).finally(() => requests--)
    if (!gone.signal.aborted) say(answer ? { id, ...answer } : { id, unknown: true })
  }
  async function find(request: RemoteRequest | RemoteReminder, from: Client): Promise<Reply | undefined> {
    const { kept } = door
    if ('remind' in request) return kept.find(from, String(request.remind))
    const { name, payload = null, receipt } = request
    const answer = door.answer(String(name), payload, from)
    if (receipt) kept.keep(from, String(receipt), answer)
    return answer
  }

  socket.on(
    'message',
    data =>
      void take((data as Buffer).toString()).catch((error: unknown) => {
        // This was an error of the backend. The device must not delete its pairing because of it.
        console.error('[remote]', toErrorMessage(error))
        hangUp(TRY_AGAIN)
      }),
  )
  let isThere = true
  const pinging = setInterval(() => {
    if (!isThere) return socket.terminate()
    isThere = false
    socket.ping()
  }, PING_MS).unref()
  socket.on('pong', () => (isThere = true))
  // Ignores errors, because each is followed by "close".
  socket.on('error', () => {})
  socket.on('close', () => {
    clearTimeout(limit)
    clearInterval(pinging)
    gone.abort()
    leave?.()
  })
  say({ nonce })
}

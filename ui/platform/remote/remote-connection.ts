import { type BackendHealthSnapshot, createInitialBackendHealthSnapshot } from '@shared/backend-health.ts'
import { fromFailedReply } from '@shared/errors.ts'
import {
  BEAT,
  REFUSED,
  type Greeting,
  PART_LENGTH,
  REMOTE_SOCKET_PATH,
  type RemoteAnswer,
  type RemotePart,
  type RemoteReminder,
  type RemoteRequest,
} from '@shared/remote-control/handshake.ts'
import { DeviceIdentity } from './device-key.ts'
import { LostRequest } from './lost-request.ts'

const FIRST_PAUSE_MS = 500
const LONGEST_PAUSE_MS = 10_000
/**
 * How often the computer is asked for a sign of life, in milliseconds. It must answer within `SILENCE_MS`. This is needed because
 * browsers don't report a lost network.
 */
const BEAT_MS = 10_000
const SILENCE_MS = 8000
/**
 * How long to wait for that answer after the phone was locked, in milliseconds. The connection is then probably dead, and
 * connecting again is faster than waiting as long as usual.
 */
const DOUBT_MS = 1000
/**
 * Commands that a person waits for, and would repeat after a failure. Each is sent with a receipt. After a reconnection, the
 * device can ask for the result with it.
 */
const CHANGES = [
  'git|pull_request|task|automation|terminal_panes|tunnel|add_project|remove_project|project_script',
  'session_(?:archived|generated_title|history_entry|pinned)|turn_files|library|data_write',
]
const needsReceipt = (name: string) =>
  new RegExp(CHANGES.join('|')).test(name) && !READS.test(name) && !/_(?:demand|interest)$/.test(name)
const READS = /^(?:get|list|find|preview|prepare|normalize|resolve|describe|refresh|watch|unwatch)_/

export type Admission =
  | 'connecting'
  | 'unreachable'
  /** This device was never paired, or its pairing was removed. */
  | 'unknown'
  | 'asking'
  /** The computer has refused this device: the pairing link was used or has expired, or the person has declined. */
  | 'refused'
  /** The device's pairing was removed on the computer while the page was open. */
  | 'removed'
  | 'ready'
const LOST = 'The connection to the computer was lost.'
/** Error for a request whose result is unknown after a reconnection. `LOST` would no longer be true then. */
const UNANSWERED = 'The connection to the computer was lost before it answered.'
interface Waiting {
  resolve: (result: unknown) => void
  reject: (error: Error) => void
  receipt: string | undefined
  /** Remaining text of a long request, which the computer hasn't asked for yet. */
  rest: string
}
interface EventMessage {
  event: string
  payload: unknown
}

/** The connection of a paired device to the computer. If it breaks, it is established again automatically. */
export class RemoteConnection {
  private readonly identity = new DeviceIdentity()
  private readonly waiting = new Map<number, Waiting>()
  /** Requests that will be sent when the connection is back, each with the timer that gives up. */
  private readonly held = new Map<() => void, ReturnType<typeof setTimeout>>()
  private readonly listeners = new Set<(event: string, payload: unknown) => void>()
  private readonly healthListeners = new Set<(health: BackendHealthSnapshot) => void>()
  private socket: WebSocket | undefined
  private secret: string | null
  private mayAsk = false
  private greeting: Greeting | null = null
  private lastId = 0
  private pause = FIRST_PAUSE_MS
  private timer: ReturnType<typeof setTimeout> | undefined
  private silence: ReturnType<typeof setTimeout> | undefined
  /** Whether the connection may be dead, because the phone was locked. Requests then wait until the computer has answered. */
  private isDoubted = false
  health = createInitialBackendHealthSnapshot()

  constructor(private readonly onAdmission: (admission: Admission, number?: string) => void) {
    this.secret = new URLSearchParams(location.hash.slice(1)).get('pair')
    // The secret is removed from the URL, so that it doesn't stay in the browser's history and isn't shared by accident.
    if (this.secret) history.replaceState(null, '', location.pathname)
    // Checks the connection when the page is visible again or the network changes, because phones close connections of hidden
    // pages.
    const look = () => {
      if (document.visibilityState === 'hidden') return
      if (this.timer) this.connect()
      else this.beat()
    }
    document.addEventListener('visibilitychange', () => {
      this.isDoubted ||= document.visibilityState === 'visible' && this.health.status === 'ready'
      look()
    })
    window.addEventListener('online', look)
    setInterval(look, BEAT_MS)
    this.connect()
  }
  private beat(): void {
    if (this.health.status !== 'ready' || (this.silence && !this.isDoubted)) return
    this.socket?.send(BEAT)
    this.expectSign(this.isDoubted ? DOUBT_MS : SILENCE_MS)
  }
  /** Connects again if the computer sends nothing within this time. */
  private expectSign(ms = SILENCE_MS): void {
    const { socket } = this
    clearTimeout(this.silence)
    this.silence = setTimeout(() => {
      if (socket !== this.socket) return
      this.lose()
      socket?.close()
    }, ms)
  }

  /** Asks for access. The person at the computer decides. */
  ask(): void {
    this.mayAsk = true
    this.onAdmission('asking')
    this.connect()
  }
  invoke(name: string, payload?: unknown): Promise<unknown> {
    const id = ++this.lastId
    const receipt = needsReceipt(name) ? crypto.randomUUID() : undefined
    return new Promise((resolve, reject) => {
      const send = () => {
        const text = JSON.stringify({ id, name, payload, receipt } satisfies RemoteRequest)
        const isLong = text.length > PART_LENGTH
        this.waiting.set(id, { resolve, reject, receipt, rest: isLong ? text : '' })
        if (isLong) this.sendPart(id)
        else this.socket!.send(text)
        // The computer must answer soon. If it doesn't, the connection is dead.
        this.beat()
      }
      if (this.health.status === 'ready' && !this.isDoubted) return send()
      // The request waits for a while, because a phone that was just unlocked first has to connect again.
      const refuse = () => {
        this.held.delete(send)
        reject(new LostRequest('The computer was out of reach.', true))
      }
      this.held.set(send, setTimeout(refuse, SILENCE_MS))
    })
  }
  private sendPart(id: number): void {
    const request = this.waiting.get(id)
    if (!request) return
    const part = request.rest.slice(0, PART_LENGTH)
    request.rest = request.rest.slice(PART_LENGTH)
    this.socket!.send(JSON.stringify({ id, part, isLast: !request.rest } satisfies RemotePart))
  }
  onEvent(listener: (event: string, payload: unknown) => void): () => void {
    this.listeners.add(listener)
    return () => this.listeners.delete(listener)
  }
  onHealth(listener: (health: BackendHealthSnapshot) => void): () => void {
    this.healthListeners.add(listener)
    return () => this.healthListeners.delete(listener)
  }

  private setHealth(status: BackendHealthSnapshot['status']): void {
    const generation = this.health.generation + (status === 'ready' ? 1 : 0)
    this.health = { ...this.health, status, generation, changedAt: Date.now() }
    for (const listener of this.healthListeners) listener(this.health)
  }
  private connect(): void {
    clearTimeout(this.timer)
    this.timer = undefined
    this.socket?.close()
    const socket = new WebSocket(`wss://${location.host}${REMOTE_SOCKET_PATH}`)
    this.socket = socket
    this.expectSign()
    socket.binaryType = 'arraybuffer'
    socket.addEventListener('message', ({ data }: MessageEvent<string | ArrayBuffer>) => {
      if (socket !== this.socket) return
      // After the phone was unlocked, older messages are read first. They don't prove that the connection still works.
      if (!this.isDoubted || data === BEAT) {
        clearTimeout(this.silence)
        this.silence = undefined
        if (this.isDoubted) this.sendHeld()
      }
      this.take(data)
    })
    socket.addEventListener('close', ({ code }) => {
      if (socket !== this.socket) return
      if (code === REFUSED) void this.leave()
      else this.lose()
    })
  }
  private take(data: string | ArrayBuffer): void {
    if (typeof data !== 'string') {
      // A binary message contains the length of its JSON, the JSON itself, and the bytes that belong into its payload as `data`.
      const size = new DataView(data).getUint32(0)
      const { event, payload } = JSON.parse(
        new TextDecoder().decode(new Uint8Array(data, 4, size)),
      ) as EventMessage
      return this.tell(event, { ...(payload as object), data: new Uint8Array(data, 4 + size) })
    }
    const message = JSON.parse(data) as RemoteAnswer | EventMessage
    if ('event' in message) this.tell(message.event, message.payload)
    else if ('nonce' in message) void this.greet(message.nonce)
    else if ('number' in message) this.onAdmission('asking', message.number)
    else if ('ready' in message) void this.enter(message.ready.device)
    else if ('more' in message) this.sendPart(message.id)
    else if ('id' in message) {
      const asked = this.waiting.get(message.id)
      this.waiting.delete(message.id)
      if ('unknown' in message) asked?.reject(new LostRequest(UNANSWERED))
      else if ('error' in message) asked?.reject(fromFailedReply(message))
      else asked?.resolve(message.result)
    }
  }
  private tell(event: string, payload: unknown): void {
    for (const listener of this.listeners) listener(event, payload)
  }
  private async greet(nonce: string): Promise<void> {
    const { socket } = this
    const greeting = await this.identity.greet(nonce, this.secret, this.mayAsk)
    if (socket !== this.socket) return
    this.greeting = greeting
    this.secret = null
    if (greeting) return socket?.send(JSON.stringify(greeting))
    this.socket = undefined
    socket?.close()
    this.onAdmission('unknown')
  }
  private async enter(device: string): Promise<void> {
    await this.identity.keep(device)
    this.mayAsk = false
    this.pause = FIRST_PAUSE_MS
    // Asks for the results of earlier requests before new ones are sent. Otherwise, an older result could arrive after a newer
    // one.
    for (const [id, { receipt }] of this.waiting)
      this.socket?.send(JSON.stringify({ id, remind: receipt! } satisfies RemoteReminder))
    this.sendHeld()
    this.setHealth('ready')
    this.beat()
    this.onAdmission('ready')
  }
  private sendHeld(): void {
    this.isDoubted = false
    for (const [send, timer] of this.held) {
      clearTimeout(timer)
      send()
    }
    this.held.clear()
  }
  private drop(mayReturn = false): void {
    this.socket = undefined
    this.isDoubted = false
    clearTimeout(this.silence)
    this.silence = undefined
    const lost = [...this.waiting].filter(([, { receipt, rest }]) => !receipt || !mayReturn || rest)
    for (const [id] of lost) this.waiting.delete(id)
    if (this.health.status === 'ready') this.setHealth('restarting')
    for (const [, { reject, rest }] of lost) reject(new LostRequest(LOST, rest !== ''))
  }
  private lose(): void {
    const pause = this.isDoubted ? 0 : this.pause
    this.drop(true)
    if (!this.mayAsk) this.onAdmission('unreachable')
    this.timer = setTimeout(() => this.connect(), pause)
    this.pause = Math.min(2 * this.pause, LONGEST_PAUSE_MS)
  }
  private async leave(): Promise<void> {
    const { greeting } = this
    this.drop()
    this.mayAsk = false
    if (greeting && 'device' in greeting) {
      await this.identity.forget()
      this.onAdmission('removed')
    }
    // The pairing link was refused, perhaps because it is old. A device that is already paired can connect without it.
    else if (greeting && 'pair' in greeting && (await this.identity.find())) this.connect()
    else this.onAdmission('refused')
  }
}

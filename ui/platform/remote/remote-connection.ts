import { type BackendHealthSnapshot, createInitialBackendHealthSnapshot } from '@shared/backend-health.ts'
import { KnownError } from '@shared/errors.ts'
import {
  BEAT,
  REFUSED,
  type Greeting,
  REMOTE_SOCKET_PATH,
  type RemoteAnswer,
  type RemoteReminder,
  type RemoteRequest,
} from '@shared/remote-control/handshake.ts'
import { DeviceIdentity } from './device-key.ts'
import { LostRequest } from './lost-request.ts'

const FIRST_PAUSE_MS = 500
const LONGEST_PAUSE_MS = 10_000
/** A network that went away tells nobody: so often the computer is asked for a sign of life, and has so long for it. */
const BEAT_MS = 10_000
const SILENCE_MS = 8000
/** A phone that was locked has probably lost its way, and shows what was true then: another is sooner found than waited for. */
const DOUBT_MS = 1000
/**
 * What a person waits for, and would do again if it only seemed to have failed: its answer is worth waiting for also when the
 * way is lost.
 */
const DEEDS = [
  'git|pull_request|task|automation|terminal_panes|tunnel|add_project|remove_project|project_script',
  'session_(?:archived|generated_title|history_entry|pinned)|turn_files|library|data_write',
]
const isDeed = (name: string) =>
  new RegExp(DEEDS.join('|')).test(name) && !READS.test(name) && !/_(?:demand|interest)$/.test(name)
const READS = /^(?:get|list|find|preview|prepare|normalize|resolve|describe|refresh|watch|unwatch)_/

export type Admission =
  | 'connecting'
  | 'unreachable'
  /** Never paired, or removed. */
  | 'unknown'
  | 'asking'
  /** The link was used or old, or the person said no. */
  | 'refused'
  /** Shown out on the computer. */
  | 'removed'
  | 'ready'
const LOST = 'The connection to the computer was lost.'
/** Heard only once it is back: this stays, while LOST is over by then. */
const UNANSWERED = 'The connection to the computer was lost before it answered.'
interface Waiting {
  resolve: (result: unknown) => void
  reject: (error: Error) => void
  receipt: string | undefined
}
interface EventMessage {
  event: string
  payload: unknown
}

/** The way of a paired device to the backend: it is found again whenever it is lost. */
export class RemoteConnection {
  private readonly identity = new DeviceIdentity()
  private readonly waiting = new Map<number, Waiting>()
  /** What is sent once the computer is found, unless that takes too long. */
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
  /** Nothing is given to a way that was left alone before it has answered: it would be lost there. */
  private isDoubted = false
  health = createInitialBackendHealthSnapshot()

  constructor(private readonly onAdmission: (admission: Admission, number?: string) => void) {
    this.secret = new URLSearchParams(location.hash.slice(1)).get('pair')
    // Neither the history nor a shared address gives it away.
    if (this.secret) history.replaceState(null, '', location.pathname)
    // Phones cut what runs in the background, and say nothing when the network is another one.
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
  /** Gives the way up when nothing comes over it. */
  private expectSign(ms = SILENCE_MS): void {
    const { socket } = this
    clearTimeout(this.silence)
    this.silence = setTimeout(() => {
      if (socket !== this.socket) return
      this.lose()
      socket?.close()
    }, ms)
  }

  /** Has the person at the computer asked whether this device may come in. */
  ask(): void {
    this.mayAsk = true
    this.onAdmission('asking')
    this.connect()
  }
  invoke(name: string, payload?: unknown): Promise<unknown> {
    const id = ++this.lastId
    const receipt = isDeed(name) ? crypto.randomUUID() : undefined
    return new Promise((resolve, reject) => {
      const send = () => {
        this.waiting.set(id, { resolve, reject, receipt })
        this.socket!.send(JSON.stringify({ id, name, payload, receipt } satisfies RemoteRequest))
        // Who waits should know soon that nothing comes.
        this.beat()
      }
      if (this.health.status === 'ready' && !this.isDoubted) return send()
      // Who unlocks a phone goes on at once, before it has found its way again.
      const refuse = () => {
        this.held.delete(send)
        reject(new LostRequest('The computer was out of reach.', true))
      }
      this.held.set(send, setTimeout(refuse, SILENCE_MS))
    })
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
      // What came before the phone was locked is read only now.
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
      // The length of the JSON, the JSON, and the bytes that belong into its payload.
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
    else if ('id' in message) {
      const asked = this.waiting.get(message.id)
      this.waiting.delete(message.id)
      if ('unknown' in message) asked?.reject(new LostRequest(UNANSWERED))
      else if ('error' in message) asked?.reject(new KnownError(message.error, message.reason))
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
    // Before anything else is asked: what is read from now on is newer than these answers.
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
    const lost = [...this.waiting].filter(([, { receipt }]) => !receipt || !mayReturn)
    for (const [id] of lost) this.waiting.delete(id)
    if (this.health.status === 'ready') this.setHealth('restarting')
    for (const [, { reject }] of lost) reject(new LostRequest(LOST))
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
    // An old link must not shut out who needs none.
    else if (greeting && 'pair' in greeting && (await this.identity.find())) this.connect()
    else this.onAdmission('refused')
  }
}

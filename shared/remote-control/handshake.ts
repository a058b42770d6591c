import type { Reply } from '../backend-frames.ts'

/** The public half of a key that a device has made for itself; the other half never leaves it. */
export interface DeviceKey {
  x: string
  y: string
}
export interface RemoteClient {
  browser?: string
  os?: string
}

/** What a page says before it is let in. Texts are base64 where they stand for bytes. */
export type Greeting =
  /** It has the secret of a link. */
  | { pair: { key: DeviceKey; proof: string; client: RemoteClient } }
  /** It has none, so the person is asked. */
  | { ask: { key: DeviceKey; client: RemoteClient } }
  /** It is known. */
  | { device: string; signature: string }

export interface RemoteRequest {
  id: number
  name: string
  payload?: unknown
  /** Under this name the answer is kept, for a page that loses its way before it comes. */
  receipt?: string
}
/** Asks again for the answer to what was sent on an earlier way. */
export interface RemoteReminder {
  id: number
  remind: string
}
/** Said by the page to hear whether the way still exists, and said back. */
export const BEAT = '{"beat":true}'
export type RemoteAnswer =
  | { beat: true }
  | { nonce: string }
  /** While the person is asked, both screens show this number: whoever else asks has another one. */
  | { number: string }
  | { ready: { device: string } }
  | ({ id: number } & Reply)
  /** What the page reminds of never came, or its answer isn't known any more. */
  | { id: number; unknown: true }

export const REMOTE_SOCKET_PATH = '/remote'
/** Why a socket was closed: the device is not, or no longer, paired. */
export const REFUSED = 4003

/** What proves the secret of a link. The origin is in it, so that nobody can pass it on. */
export const pairingText = (nonce: string, origin: string, { x, y }: DeviceKey): string =>
  `orvo-pair-1\n${nonce}\n${origin}\n${x}\n${y}`
/** What a paired device signs. */
export const signInText = (nonce: string, origin: string, device: string): string =>
  `orvo-remote-1\n${nonce}\n${origin}\n${device}`

import type { Reply } from '../backend-frames.ts'

/** The public key of a device. The private key never leaves it. */
export interface DeviceKey {
  x: string
  y: string
}
export interface RemoteClient {
  browser?: string
  os?: string
}

/** The first message of a page. Binary values are sent as base64. */
export type Greeting =
  /** Pairs with the secret of a link. */
  | { pair: { key: DeviceKey; proof: string; client: RemoteClient } }
  /** Asks the person for access. */
  | { ask: { key: DeviceKey; client: RemoteClient } }
  /** Signs in as a paired device. */
  | { device: string; signature: string }

export interface RemoteRequest {
  id: number
  name: string
  payload?: unknown
  /** Key under which the answer is kept, in case the page loses its connection before it arrives. */
  receipt?: string
}
/**
 * Part of a long request. The page sends the next part only when the computer asks for it. A photo in one piece would delay all
 * other requests on a slow network, and the connection would seem to be lost.
 */
export interface RemotePart {
  id: number
  part: string
  isLast: boolean
}
/** Maximum length of a part, in characters. */
export const PART_LENGTH = 256 * 1024
/** Asks for the answer to a request from an earlier connection. */
export interface RemoteReminder {
  id: number
  remind: string
}
/** Sent by the page to check the connection, and sent back. */
export const BEAT = '{"beat":true}'
export type RemoteAnswer =
  | { beat: true }
  | { nonce: string }
  /** Shown on both screens while the person is asked. Every request for access has its own number. */
  | { number: string }
  | { ready: { device: string } }
  | ({ id: number } & Reply)
  /** Asks for the next part of a long request. */
  | { id: number; more: true }
  /** The request never arrived, or its answer isn't kept any more. */
  | { id: number; unknown: true }

export const REMOTE_SOCKET_PATH = '/remote'
/** Close code for a device that isn't paired, or no longer. */
export const REFUSED = 4003

/** The text that proves knowledge of a link's secret. It contains the origin, so that no other website can forward the proof. */
export const pairingText = (nonce: string, origin: string, { x, y }: DeviceKey): string =>
  `orvo-pair-1\n${nonce}\n${origin}\n${x}\n${y}`
/** The text that a paired device signs. */
export const signInText = (nonce: string, origin: string, device: string): string =>
  `orvo-remote-1\n${nonce}\n${origin}\n${device}`

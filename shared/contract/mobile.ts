import type { RemoteClient } from '../remote-control/handshake.ts'
import type { Command } from './define.ts'

export type RemoteControlConnectionState = 'connected' | 'connecting' | 'disconnected' | 'signedOut'
export interface RemoteControlConnectionStatus {
  /** "connected" means that devices can reach this computer, "signedOut" that none is paired. */
  state: RemoteControlConnectionState
  /** When a device last signed in. */
  lastConnectedAt: string | null
  lastError: string | null
  authFailure: boolean
}

export interface RemoteDevice {
  id: string
  client: RemoteClient
  pairedAtMs: number
  lastSeenAtMs: number
  isConnected: boolean
}

export interface PairingLink {
  url: string
  expiresAtMs: number
  /** The beginning of the certificate's SHA-256 fingerprint, such as "A1 B2 C3 D4 E5 F6 07 18". */
  fingerprint: string
}
/** The request of a browser that asks for access without a link. */
export interface PairingRequest {
  requestId: string
  expiresAtMs: number
  client: RemoteClient
  /** The pairing browser shows the same number. */
  number: string
  /** As in `PairingLink`. Somebody in the middle can show the same number, but has another certificate. */
  fingerprint: string
}
export interface PairingRedemption {
  atMs: number
  client: RemoteClient
}

export interface MobileCommands {
  get_remote_control_connection_status: Command<null, RemoteControlConnectionStatus>
  retry_remote_control_connection: Command<null, RemoteControlConnectionStatus>
  /** Makes this computer reachable in the network until the link is used, expired or cancelled. */
  create_remote_pairing_link: Command<null, PairingLink>
  cancel_remote_pairing_link: Command<null, null>
  respond_pairing_request: Command<{ requestId: string; approve: boolean }, null>
  list_remote_devices: Command<null, RemoteDevice[]>
  /** Disconnects the device immediately. */
  remove_remote_device: Command<{ deviceId: string }, null>
}

export interface MobileEvents {
  'remote-control-connection:changed': RemoteControlConnectionStatus
  'remote-pairing:request': PairingRequest
  'remote-pairing:redeemed': PairingRedemption
  /** The link was cancelled after too many attempts with a wrong secret. */
  'remote-pairing:link-ended': null
  'remote-devices:changed': null
}

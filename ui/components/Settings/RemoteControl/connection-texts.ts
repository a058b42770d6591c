/*
 * Maps each remote control connection state to the label, colours and texts that describe it, as
 * plain data without logic.
 */
import type { RemoteControlConnectionState } from '@shared/contract/mobile.ts'

interface ConnectionLook {
  label: string
  color: 'success' | 'info' | 'error' | 'neutral'
  /**
   * Class names for background and text together. `color` holds a name instead, so both are set
   * for each state.
   */
  tint: string
  title: string
  detail: string
}
/**
 * The `Record` type needs an entry for every state, so a state added to the contract fails type
 * checking until it has one here.
 */
export const CONNECTION_LOOKS: Readonly<Record<RemoteControlConnectionState, ConnectionLook>> = {
  connected: {
    label: 'Connected',
    color: 'success',
    tint: 'bg-success/10 text-success-strong',
    title: 'Reachable from your devices',
    detail: 'Paired devices in the same network can use this computer.',
  },
  connecting: {
    label: 'Connecting',
    color: 'info',
    tint: 'bg-warning/10 text-warning-strong',
    title: 'Connecting…',
    detail: 'Orvo is opening this computer to your devices.',
  },
  disconnected: {
    label: 'Disconnected',
    color: 'error',
    tint: 'bg-error/10 text-error-strong',
    title: 'Out of reach',
    detail: 'Your paired devices cannot find this computer.',
  },
  signedOut: {
    label: 'Off',
    color: 'neutral',
    tint: 'bg-elevated text-muted',
    title: 'Not reachable',
    detail: 'Nothing can connect to this computer until you pair a device.',
  },
}

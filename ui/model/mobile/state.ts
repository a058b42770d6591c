export interface RemoteControlConnectionState {
  status: {
    state: string
    lastConnectedAt: string | null
    lastError: string | null
    authFailure: boolean
  }
  loading: boolean
  retrying: boolean
  error: string | null
}

/** The link to the service through which a paired phone reaches this computer. */
export interface MobileAreaState {
  remoteControlConnection: RemoteControlConnectionState
}

export function defaultRemoteControlConnectionState(): RemoteControlConnectionState {
  return {
    status: { state: 'signedOut', lastConnectedAt: null, lastError: null, authFailure: false },
    loading: false,
    retrying: false,
    error: null,
  }
}

import type { TerminalInputResult, TerminalPaneState, TerminalSize } from '@shared/contract/terminals.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import {
  TerminalAttachClient,
  type TerminalAttachPhase,
  type TerminalAttachSinks,
} from '@/model/terminals/terminal-attach-client.ts'
import { getActivePlatformAdapter, hasBackend } from '@/platform/backend-bridge.ts'

const terminalInputRejectionMessage: Record<NonNullable<TerminalInputResult['reason']>, string> = {
  notAttached: 'Terminal input was rejected because the viewport is no longer attached.',
  notRunning: 'Terminal input was rejected because the process is not running.',
  notWritable: 'Terminal input was rejected because the process is not writable.',
  startFailed: 'Terminal input was rejected because the shell failed to start.',
  queueFull: 'Terminal input was rejected because the backend input queue is full.',
}

interface TerminalViewOptions {
  paneId: string
  binding: () => PaneBinding | null
  heldLines: () => number
  writeBytes: (bytes: Uint8Array, done: () => void) => void
  recreateRenderer: () => void
  /** Called when the user types. If several panes show the same terminal, the one with the last input then controls it. */
  claimScriptOwner: (runtimeKey: string, paneId: string) => void
  onState: (state: TerminalPaneState) => void
  onPhase: (phase: TerminalAttachPhase) => void
  onBytes?: TerminalAttachSinks['onBytes']
  onInputLost?: TerminalAttachSinks['onInputLost']
  readLine?: TerminalAttachSinks['readLine']
  onError: (error: unknown) => void
}
export interface TerminalViewBinding {
  /** Id of the terminal's view in the backend. It changes when a new view is attached. */
  readonly viewId: string | null
  /** Sets the terminal's size. The first call attaches the view, later ones resize it. */
  syncTerminalView: (size: TerminalSize) => void
  /** Sends typed text to the terminal. Returns the text, or null if it can't be sent. */
  writeTerminalData: (text: string) => string | null
  resync: () => void
  setHidden: (hidden: boolean) => void
  /** While true is set, the view shows no new output. */
  setHeld: (held: boolean) => void
  /** Closes the view. A new one is attached when the size is set again. */
  reset: () => void
  dispose: () => void
}

/** Text typed into a view that was closed before it was attached. The next view of the same pane and terminal sends it. */
const unsent = new Map<string, string>()

let counter = 0
const newTerminalViewId = (paneId: string): string => `${paneId}:view:${Date.now().toString(36)}:${++counter}`

export function bindTerminalView(options: TerminalViewOptions): TerminalViewBinding {
  const { paneId, onError, onState } = options
  let current: { viewId: string; client: TerminalAttachClient; close: () => void } | null = null
  let isHidden = false
  let isOver = false

  function open(): TerminalAttachClient | null {
    const binding = options.binding()
    if (current || isOver || !binding || !hasBackend()) return current?.client ?? null
    const viewId = newTerminalViewId(paneId)
    let isStarting = false
    const { terminal, connectivity } = getActivePlatformAdapter()
    const connection = terminal.open(
      { paneId, viewId, binding },
      {
        onError,
        onData: chunk => client.handleData(chunk),
        onState(state) {
          isStarting = state.health.state === 'starting'
          onState(state)
          if (client.phase === 'live' && !client.isShowing(state.epoch, state.sessionId)) client.resync()
        },
      },
    )
    const client = new TerminalAttachClient(connection, {
      heldLines: options.heldLines,
      write: options.writeBytes,
      recreateRenderer: options.recreateRenderer,
      isStarting: () => isStarting,
      onAttached: ({ state }) => onState(state),
      onPhase: options.onPhase,
      onBytes: options.onBytes,
      onInputLost: options.onInputLost,
      readLine: options.readLine,
      onError,
      onInputRejected: reason => onError(new Error(terminalInputRejectionMessage[reason])),
    })
    // After a reconnection, the view must be attached again: the backend has forgotten it, and the output in between is missing.
    let identity = connectivity.recoveryIdentity
    const unfollow = connectivity.onReady(() => {
      if (connectivity.recoveryIdentity === identity) return
      identity = connectivity.recoveryIdentity
      client.resync()
    })
    client.setHidden(isHidden)
    const place = `${paneId} ${getBindingRuntimeKey(binding, paneId)}`
    client.input(unsent.get(place) ?? '')
    unsent.delete(place)
    current = {
      viewId,
      client,
      close() {
        unfollow()
        const typed = client.takeTyped()
        if (typed) unsent.set(place, typed)
        client.dispose()
        connection.close()
      },
    }
    return client
  }
  function reset(): void {
    current?.close()
    current = null
  }
  return {
    get viewId() {
      return current?.viewId ?? null
    },
    syncTerminalView(size) {
      const client = open()
      if (client?.phase === 'detached') client.attach(size)
      else client?.resize(size)
    },
    writeTerminalData(text) {
      const client = open()
      const key = getBindingRuntimeKey(options.binding(), paneId)
      if (!client || !text) return null
      if (key) options.claimScriptOwner(key, paneId)
      client.input(text)
      return text
    },
    resync: () => current?.client.resync(),
    setHidden(hidden) {
      isHidden = hidden
      current?.client.setHidden(hidden)
    },
    setHeld: held => current?.client.setHeld(held),
    reset,
    dispose() {
      isOver = true
      reset()
    },
  }
}

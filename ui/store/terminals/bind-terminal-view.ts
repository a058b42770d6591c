import type { TerminalInputReply, TerminalSize } from '@shared/contract/terminals.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { TerminalAttachClient, type TerminalAttachPhase } from '@/model/terminals/terminal-attach-client.ts'
import { getActivePlatformAdapter, hasBackend } from '@/platform/backend-bridge.ts'
import type { TerminalConnection } from '@/platform/terminal-transport.ts'

const REJECTIONS: Record<NonNullable<TerminalInputReply['reason']>, string> = {
  notAttached: 'the viewport is no longer attached',
  notRunning: 'the process is not running',
  notWritable: 'the process is not writable',
  startFailed: 'the shell failed to start',
  queueFull: 'the backend input queue is full',
}

interface TerminalViewOptions {
  paneId: string
  binding: () => PaneBinding | null
  heldLines: () => number
  writeBytes: (bytes: Uint8Array, done: () => void) => void
  recreateRenderer: () => void
  onPhase: (phase: TerminalAttachPhase) => void
  onError: (error: unknown) => void
}
export interface TerminalViewBinding {
  /** The first size attaches the view; later ones only resize it. */
  syncTerminalView: (size: TerminalSize) => void
  writeTerminalData: (text: string) => void
  resync: () => void
  setHidden: (hidden: boolean) => void
  /** Ends the view; the next size begins another. */
  reset: () => void
}

let counter = 0

/** Connects one view of a pane with the backend's terminal. */
export function bindTerminalView(options: TerminalViewOptions): TerminalViewBinding {
  const { paneId, onError } = options
  let connection: TerminalConnection | null = null
  let client: TerminalAttachClient | null = null
  let isHidden = false

  function open(): TerminalAttachClient | null {
    const binding = options.binding()
    if (client || !binding || !hasBackend()) return client
    const viewId = `${paneId}:view:${Date.now().toString(36)}:${++counter}`
    const own = getActivePlatformAdapter().terminal.open(
      { paneId, viewId, binding },
      {
        onError,
        onData: chunk => made.handleData(chunk),
        onState({ epoch, sessionId }) {
          if (made.phase === 'live' && !made.isShowing(epoch, sessionId)) made.resync()
        },
      },
    )
    const made = new TerminalAttachClient(own, {
      heldLines: options.heldLines,
      write: options.writeBytes,
      recreateRenderer: options.recreateRenderer,
      onPhase: options.onPhase,
      onError,
      onInputRejected: reason =>
        onError(new Error(`Terminal input was rejected because ${REJECTIONS[reason]}.`)),
    })
    made.setHidden(isHidden)
    connection = own
    client = made
    return made
  }
  return {
    syncTerminalView(size) {
      const view = open()
      if (view?.phase === 'detached') view.attach(size)
      else view?.resize(size)
    },
    writeTerminalData: text => open()?.send(text),
    resync: () => client?.resync(),
    setHidden(hidden) {
      isHidden = hidden
      client?.setHidden(hidden)
    },
    reset() {
      client?.dispose()
      connection?.close()
      client = null
      connection = null
    },
  }
}

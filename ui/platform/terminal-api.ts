import type {
  TerminalAttachResult,
  TerminalInputResult,
  TerminalPaneState,
  TerminalsEvents,
  TerminalSize,
  TerminalView,
} from '@shared/contract/terminals.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'

/** Names a terminal, either by its pane or by what runs in it. */
export type TerminalTarget = { paneId: string } | { runtimeKey: string }
export interface TerminalObserver {
  /** Resolves once the backend sends the output of this terminal. */
  ready: () => Promise<void>
  release: () => void
}
export interface TerminalConnection {
  /**
   * Begins to show the terminal. `lines` is how far back the view can scroll. With `wantsBlocks`, the output is also sent
   * separately for each command.
   */
  attach: (size: TerminalSize, lines: number, wantsBlocks: boolean) => Promise<TerminalAttachResult>
  write: (data: string) => Promise<TerminalInputResult | undefined>
  resize: (cols: number, rows: number) => void
  /** Tells the backend that the output up to this position was rendered. It then sends more. */
  confirm: (epoch: number, offset: number) => void
  close: () => void
}
export interface TerminalCallbacks {
  onData?: (chunk: TerminalsEvents['terminal:data']) => void
  onState?: (state: TerminalPaneState) => void
  onError?: (error: unknown) => void
}
export interface TerminalApi {
  observe: (target: TerminalTarget) => TerminalObserver
  open: (view: TerminalView & { binding?: PaneBinding }, callbacks: TerminalCallbacks) => TerminalConnection
}

import type {
  TerminalAttachResult,
  TerminalInputResult,
  TerminalPaneState,
  TerminalsEvents,
  TerminalSize,
  TerminalView,
} from '@shared/contract/terminals.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'

/** A pane, or the program that runs in it. */
export type TerminalTarget = { paneId: string } | { runtimeKey: string }
export interface TerminalObserver {
  /** Resolves when the backend sends this terminal's output. */
  ready: () => Promise<void>
  release: () => void
}
export interface TerminalConnection {
  /** `lines`: scrollback size of the view. `wantsBlocks`: also receive the shell's commands as blocks. */
  attach: (size: TerminalSize, lines: number, wantsBlocks: boolean) => Promise<TerminalAttachResult>
  write: (data: string) => Promise<TerminalInputResult | undefined>
  resize: (cols: number, rows: number) => void
  /** Confirms the rendered output up to an offset, so that the backend sends more. */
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

import type {
  TerminalAttachResult,
  TerminalInputResult,
  TerminalPaneState,
  TerminalsEvents,
  TerminalSize,
  TerminalView,
} from '@shared/contract/terminals.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'

/** A pane or what runs in it, whichever of both is watched. */
export type TerminalTarget = { paneId: string } | { runtimeKey: string }
export interface TerminalObserver {
  /** Resolves once the backend sends this target's output. */
  ready: () => Promise<void>
  release: () => void
}
export interface TerminalConnection {
  /** `lines` is what the view can hold; one that `wantsBlocks` hears of the commands of a shell. */
  attach: (size: TerminalSize, lines: number, wantsBlocks: boolean) => Promise<TerminalAttachResult>
  write: (data: string) => Promise<TerminalInputResult | undefined>
  resize: (cols: number, rows: number) => void
  /** Says that the output has been drawn up to an offset, so that more may come. */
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

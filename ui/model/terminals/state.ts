import type {
  CloudflareTunnel,
  PaneStatus,
  ScriptRuntimeStatus,
  TerminalPaneState,
} from '@shared/contract/terminals.ts'

export interface ScriptRuntimeEntry {
  key: string
  /** The session's kind, such as "shell"; null before the first session. */
  sessionKind: string | null
  status: ScriptRuntimeStatus
  exitCode: number | null
  lastExitSuccess: boolean | null
  ownerPaneId: string | null
  sessionId?: string
}

export interface TerminalsAreaState {
  scriptRuntime: Record<string, ScriptRuntimeEntry>
  sessionScriptMap: Record<string, string>
  terminalPanes: Record<string, TerminalPaneState>
  paneStatuses: Record<string, PaneStatus>
  cloudflareTunnels: Record<string, CloudflareTunnel>
  customScriptModalOpen: boolean
  customScriptDraft: { name: string; command: string; cwd: string }
  customScriptTarget: Record<string, unknown> | null
  customScriptError: string | null
  projectScriptReveal: { scriptId: string; requestedAt: number } | null
  killProcessOnPortDialogOpen: boolean
  killProcessOnPortDraftPort: number | null
  killProcessOnPortLastPort: number | null
  killProcessOnPortPending: boolean
}

export function defaultTerminalsAreaState(lastPort: number | null): TerminalsAreaState {
  return {
    scriptRuntime: {},
    sessionScriptMap: {},
    terminalPanes: {},
    paneStatuses: {},
    cloudflareTunnels: {},
    customScriptModalOpen: false,
    customScriptDraft: { name: '', command: '', cwd: '' },
    customScriptTarget: null,
    customScriptError: null,
    projectScriptReveal: null,
    killProcessOnPortDialogOpen: false,
    killProcessOnPortDraftPort: null,
    killProcessOnPortLastPort: lastPort,
    killProcessOnPortPending: false,
  }
}

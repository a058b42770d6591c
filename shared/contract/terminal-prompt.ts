import type { Command } from './define.ts'

/** A command from the history, with its latest result. */
export interface TerminalCommandHistoryEntry {
  command: string
  useCount: number
  lastUsedAtMs: number
  /** 1: from this terminal, 2: from the same project, 3: from elsewhere. */
  scopeTier: 1 | 2 | 3
  runtimeKey: string | null
  cwd: string | null
  projectId: string | null
  /** Null if it was interrupted. */
  exitCode: number | null
  durationMs: number | null
}
export interface TerminalCommandHistoryQuery {
  runtimeKey: string | null
  projectId: string | null
  includeGlobal: boolean
  limitPerTier: number
  failedOnly?: boolean
  /** Only commands with this text, ignoring case. */
  text?: string
}
export interface TerminalCommandHistory {
  runtimeEntries: TerminalCommandHistoryEntry[]
  projectEntries: TerminalCommandHistoryEntry[]
  globalEntries: TerminalCommandHistoryEntry[]
}
export type TerminalCommandHistoryScope =
  | { kind: 'runtime'; runtimeKey: string }
  | { kind: 'project'; projectId: string }
  | { kind: 'all' }

export interface TerminalAutocompleteSuggestion {
  /** Replaces the current word, or for a command from the history the whole line. */
  value: string
  label?: string
  detail?: string
  source:
    | 'history'
    | 'alias'
    | 'common'
    | 'script'
    | 'git'
    | 'path'
    | 'file'
    | 'ssh'
    | 'flag'
    | 'env'
    | 'docker'
    | 'target'
    | 'tool'
    | 'recent-dir'
  fileKind?: 'directory'
}
export interface TerminalAutocompleteRequest {
  sessionId: string | null
  runtimeKey: string
  projectId: string | null
  /** The line up to the cursor. */
  prefix: string
  currentWord: string
  /** Whether the person asked for suggestions. */
  manual?: true
  limit: number
}

export interface TerminalPromptCommands {
  query_terminal_command_history: Command<{ args: TerminalCommandHistoryQuery }, TerminalCommandHistory>
  clear_terminal_command_history: Command<{ scope: TerminalCommandHistoryScope }, null>
  /** Best first. Only with `manual` may the shell run code of the project, such as a Makefile's. */
  list_terminal_autocomplete_suggestions: Command<
    { request: TerminalAutocompleteRequest },
    TerminalAutocompleteSuggestion[]
  >
  /** The text at a terminal's prompt. An agent's completion follows as an event. */
  notify_terminal_input: Command<
    {
      sessionId: string
      runtimeKey: string | null
      projectId: string | null
      input: string
      cursor: number
      acceptingInput: boolean
    },
    null
  >
  dispose_terminal_completion: Command<{ sessionId: string }, null>
}
export interface TerminalPromptEvents {
  'terminal:ai-completion': {
    sessionId: string
    /** Increases with each event. */
    requestId: number
    /** The line that is completed. */
    input: string
    cursor: number
    /** "loading" or "cleared"; all others mean that `text` is complete. */
    status: string
    text?: string
  }
  'terminal-command-history:changed': { runtimeKey?: string; projectId?: string }
}

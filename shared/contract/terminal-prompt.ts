import type { Command } from './define.ts'

/** A command that was run in a terminal, with when and how it went last. */
export interface TerminalCommandHistoryEntry {
  command: string
  useCount: number
  lastUsedAtMs: number
  /** Run in the terminal itself, elsewhere in its project, or in any other. */
  scopeTier: 1 | 2 | 3
  runtimeKey: string | null
  cwd: string | null
  projectId: string | null
  /** Null for an interrupted one. */
  exitCode: number | null
  durationMs: number | null
}
export interface TerminalCommandHistoryQuery {
  runtimeKey: string | null
  projectId: string | null
  includeGlobal: boolean
  limitPerTier: number
  failedOnly?: boolean
  /** Only commands that hold this text, in letters of either case. */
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
  /** What is written in place of the word, or of the whole command for one from the history. */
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
  /** The person asked for it. */
  manual?: true
  limit: number
}

export interface TerminalPromptCommands {
  query_terminal_command_history: Command<{ args: TerminalCommandHistoryQuery }, TerminalCommandHistory>
  clear_terminal_command_history: Command<{ scope: TerminalCommandHistoryScope }, null>
  /** Best first. Only for a manual request may the shell run code of the project, such as that of a Makefile. */
  list_terminal_autocomplete_suggestions: Command<
    { request: TerminalAutocompleteRequest },
    TerminalAutocompleteSuggestion[]
  >
  /** What stands in a terminal's prompt; how an agent would go on is told as an event. */
  notify_terminal_input: Command<
    { sessionId: string; input: string; cursor: number; acceptingInput: boolean },
    null
  >
  dispose_terminal_completion: Command<{ sessionId: string }, null>
}
export interface TerminalPromptEvents {
  'terminal:ai-completion': {
    sessionId: string
    /** Rises with each notice. */
    requestId: number
    /** The line that it is for. */
    input: string
    cursor: number
    /** "loading", "cleared", or the answer is there. */
    status: string
    text?: string
  }
  'terminal-command-history:changed': { runtimeKey?: string; projectId?: string }
}

import type { PaneBinding } from '../workspace/pane-binding-types.ts'
import type { Command } from './define.ts'

export type ScriptRuntimeStatus = 'idle' | 'running' | 'stopped' | 'exited' | 'error'
export type DisplayStatus = 'idle' | 'running' | 'succeeded' | 'failed' | 'stopped'
export type TerminalHealthState = 'notStarted' | 'starting' | 'ready' | 'stopped' | 'exited' | 'error'

export interface TerminalPaneHealth {
  state: TerminalHealthState
  writable: boolean
  lastError: string | null
}
/** A path or web address in a terminal's output. `text` is how it is written there. */
export type TerminalLink =
  | { kind: 'url'; text: string; url: string }
  | { kind: 'file'; text: string; path: string; line: number | null; column: number | null }

export interface TerminalPaneState {
  paneId: string
  /** Panes with the same runtime key show the same session. */
  key: string
  sessionId: string | null
  accessKind: 'shell' | 'command'
  status: ScriptRuntimeStatus
  /** True while a program still runs after it was asked to end. Stopping it again ends it at once. */
  isStopping?: boolean
  exitCode: number | null
  lastExitSuccess: boolean | null
  /** The branch on which a script last ran. */
  branch?: string
  displayStatus: DisplayStatus
  health: TerminalPaneHealth
  /** Number of the output stream. Byte offsets are relative to its start. */
  epoch: number
  stateSeq: number
  /** Start folder of the process. */
  cwd: string
  /** Current folder of the shell. */
  liveCwd: string
  detectedLinks: TerminalLink[]
  endOffset: number
  shellIntegration: boolean
  /** The command that runs in a shell. Missing if the shell doesn't report its commands. */
  command?: string
  hasOutput: boolean
  /** For a shell, this includes commands before the last restart of Orvo. */
  hasRunCommands: boolean
  size: TerminalSize
}

export interface PaneStatus {
  key: string
  source: string
  displayStatus: string
  detail: string | null
  updatedAt: string
}

/** A command in a shell, with the position of its output in the stream. */
export interface TerminalBlock {
  id: string
  status: 'running' | 'done' | 'failed' | 'interrupted'
  /** Empty for output without a command, such as that of a background job. */
  command: string
  /** Whether the person has cleared the command history since. The command is still shown, but neither recalled nor stored. */
  isForgotten?: true
  cwd: string
  outputStart: number
  outputEnd: number | null
  retainedStart: number
  startedAt: number | null
  endedAt: number | null
  exitCode: number | null
  lineCount: number
  /** The terminal's size when it ran. */
  rows?: number
  cols?: number
}
/** An incomplete line that was removed from the shell, to be offered in the composer again. */
export interface UnfinishedLine {
  text: string
  at: number
  /** Set if the shell itself reported the line, so it is complete. */
  isWhole?: true
}
export interface ShellState {
  sawMarks: boolean
  /** Whether the shell waits for a command. */
  atPrompt: boolean
  /** Set if all commands ran in a former shell. The next one finds none of the variables that they have set. */
  isNew?: boolean
  bracketedPaste: boolean
  unfinished?: UnfinishedLine | null
  /** Text that was typed during a command which didn't read it. It is now at the shell's hidden prompt. */
  typedAhead?: UnfinishedLine | null
}
export interface BlockStreamSnapshot {
  epoch: number
  revision: number
  blocks: TerminalBlock[]
  shell: ShellState
}
export interface BlockStreamPatch {
  fromRevision: number
  revision: number
  removed?: string[]
  upserts?: TerminalBlock[]
  shell?: ShellState
}

export interface TerminalView {
  paneId: string
  viewId: string
}
export interface TerminalSize {
  cols: number
  rows: number
}
export interface TerminalAttachResult {
  epoch: number
  sessionId: string | null
  /** The latest output. The next chunk follows it without a gap. */
  seedBase64: string
  seedEndOffset: number
  blocks: BlockStreamSnapshot | null
  state: TerminalPaneState
}
export interface TerminalInputResult {
  accepted: boolean
  reason?: 'notAttached' | 'notRunning' | 'notWritable' | 'startFailed' | 'queueFull'
}
export interface TerminalColors {
  foreground: string
  background: string
  cursor: string
}

export interface CloudflareTunnel {
  id: string
  runtimeKey: string
  localOrigin: string
  sourceUrl: string
  publicUrl: string
  publicOrigin?: string
  status: 'installing' | 'starting' | 'running' | 'stopped' | 'error'
  error?: string
}

/** The data about a terminal for an agent that suggests a command there. */
export interface CommandSuggestionContext {
  cwd: string | null
  projectRoot: string | null
  recentOutput: string
  /** The current line with the prompt and the typed text. */
  currentInput: string
}
export interface CommandSuggestionExchange {
  prompt: string
  command: string
}

export interface TerminalSearchMatch {
  /** The match's position in the output, which stays the same in later searches. */
  start: number
}

type Panes = Command<{ paneIds: string[] }, TerminalPaneState[]>
/** `sessionId` is the run that the person saw. A newer one isn't affected. */
type RunOfPanes = Command<{ paneIds: string[]; sessionId?: string }, TerminalPaneState[]>

export interface TerminalsCommands {
  set_terminal_interest: Command<{ paneIds: string[]; runtimeKeys: string[] }, null>
  /**
   * With `lines`, only that much of the latest output is returned, and a slow view skips lines that would scroll out anyway. With
   * `wantsBlocks`, the view gets a shell's commands and reads their earlier output itself.
   */
  terminal_attach: Command<
    TerminalView & TerminalSize & { binding: PaneBinding | null; lines?: number; wantsBlocks?: boolean },
    TerminalAttachResult
  >
  write_terminal_input: Command<TerminalView & { data: string }, TerminalInputResult>
  /** Whether the shell is at its prompt and has really run this command. Output can imitate a command. */
  can_rerun_shell_command: Command<{ paneId: string; command: string }, boolean>
  resize_terminal_view: Command<TerminalView & TerminalSize, null>
  /** How much output a view has drawn. The backend sends only a limited amount ahead of it. */
  confirm_terminal_output: Command<TerminalView & { epoch: number; offset: number }, null>
  detach_terminal_view: Command<TerminalView, null>

  ensure_terminal_pane: Command<{ request: { paneId: string; binding: PaneBinding } }, TerminalPaneState>
  start_terminal_panes: Panes
  restart_terminal_panes: RunOfPanes
  stop_terminal_panes: RunOfPanes
  drop_terminal_pane: Command<{ paneId: string }, null>
  /**
   * Ends the processes of an environment that is being deleted, with `onlyIfGone` only if its folder doesn't exist. Then forgets
   * runtimes without a pane.
   */
  release_env_terminal_runtimes: Command<{ envId: string; onlyIfGone?: true }, null>
  clear_terminal_pane: Command<{ paneId: string }, TerminalPaneState>
  clear_terminal_history: Command<{ key: string }, null>
  stop_session: Command<{ sessionId: string }, null>
  /** Ends a program because Orvo is about to close. It may take as long as it needs to save, unless it has to end `now`. */
  end_session_with_app: Command<{ sessionId: string; now: boolean }, null>
  list_terminal_pane_states: Command<null, TerminalPaneState[]>
  list_pane_statuses: Command<null, PaneStatus[]>
  terminal_block_output: Command<
    { paneId: string; blockId: string; endOffset: number | null; maxBytes?: number },
    { startOffset: number; dataBase64: string }
  >
  /** The content of a terminal without attaching a view; empty if it is unknown. With `after`, only newer output. */
  read_terminal_log: Command<
    { key: string; after?: { epoch: number; offset: number } },
    Omit<TerminalAttachResult, 'state'>
  >
  search_terminal_pane: Command<
    { key: string; term: string; options: { caseSensitive: boolean; wholeWord: boolean } },
    { matches: TerminalSearchMatch[] }
  >
  set_terminal_colors: Command<TerminalColors, null>
  /** The notification for a script that ended, or a command in a shell. Null if none should be shown. */
  resolve_terminal_runtime_notification: Command<
    { sessionId: string; code: number | null; success: boolean; commandExit: boolean },
    { title: string; body?: string } | null
  >
  list_processes_on_port: Command<{ port: number }, { name: string; pid: number }[]>
  /** With `pids`, ends only those of the port's processes. */
  kill_processes_on_port: Command<
    { port: number; pids?: number[] },
    { port: number; killed: { name: string; pid: number }[] }
  >
  generate_terminal_command_suggestion: Command<
    {
      agentId: string
      model: string | null
      context: CommandSuggestionContext
      history: CommandSuggestionExchange[]
      userPrompt: string
    },
    string
  >
  list_cloudflare_tunnels: Command<null, CloudflareTunnel[]>
  start_cloudflare_tunnel: Command<
    { sessionId: string; runtimeKey: string; sourceUrl: string },
    CloudflareTunnel
  >
  stop_cloudflare_tunnel: Command<{ tunnelId: string }, CloudflareTunnel>
}

export interface TerminalsEvents {
  'terminal:data': {
    paneId: string
    sessionId: string
    epoch: number
    offset: number
    /** Sent as binary data next to the event's JSON. */
    data: Uint8Array
    /** The number of bytes in the stream that `data` replaces, if lines were left out. */
    covered?: number
    blocks: BlockStreamPatch | null
  }
  'terminal:state': { state: TerminalPaneState }
  'session:registered': {
    session: { id: string; status: ScriptRuntimeStatus; spec: { key: string; kind: string } }
  }
  'session:status': { sessionId: string; status: ScriptRuntimeStatus }
  'session:exit': { sessionId: string; code: number | null; success: boolean }
  'session:command-exit': { sessionId: string; code: number | null; success: boolean }
  'session:shell-integration': {
    sessionId: string
    kind: 'prompt-start' | 'command-start' | 'pre-exec' | 'command-line'
    value?: string
  }
  'cloudflare-tunnel:changed': { tunnel: CloudflareTunnel }
  'pane-status:changed': { status: PaneStatus }
}

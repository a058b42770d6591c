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
/** A file or web address found in a terminal's output, with the text that names it there. */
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
  exitCode: number | null
  lastExitSuccess: boolean | null
  /** In which a script ran last, where there was one. */
  branch?: string
  displayStatus: DisplayStatus
  health: TerminalPaneHealth
  /** Number of the pane's output stream; byte offsets count within one. */
  epoch: number
  stateSeq: number
  cwd: string
  liveCwd: string
  detectedLinks: TerminalLink[]
  endOffset: number
  shellIntegration: boolean
  hasOutput: boolean
  /** In a shell, also before the program was started last. */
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

/** One command typed into a shell, with where its output lies in the stream. */
export interface TerminalBlock {
  id: string
  status: 'running' | 'done' | 'failed' | 'interrupted'
  /** Empty for what was printed without a command, such as by a job in the background. */
  command: string
  cwd: string
  outputStart: number
  outputEnd: number | null
  retainedStart: number
  startedAt: number | null
  endedAt: number | null
  exitCode: number | null
  lineCount: number
  /** The size of the terminal in which it ran. */
  rows?: number
  cols?: number
}
/** A line that the shell wanted to go on with and that was taken back, or a part of one: whoever writes commands offers it. */
export interface UnfinishedLine {
  text: string
  /** Tells one from the next. */
  at: number
  /** The shell was asked for it, so that no key is missing. */
  isWhole?: true
}
export interface ShellState {
  sawMarks: boolean
  /** The shell waits for a command. */
  atPrompt: boolean
  bracketedPaste: boolean
  unfinished?: UnfinishedLine | null
  /** What was typed while a command ran and it didn't read: it stands at the shell's prompt now, where nobody sees it. */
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
  /** The end of the stream; it joins the next chunk's offset without a gap. */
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

/** What an agent is told of a terminal for which it shall write a command. */
export interface CommandSuggestionContext {
  cwd: string | null
  projectRoot: string | null
  recentOutput: string
  /** The line at the cursor: the prompt, and what the person has typed there. */
  currentInput: string
}
export interface CommandSuggestionExchange {
  prompt: string
  command: string
}

export interface TerminalSearchMatch {
  /** Where it begins in the output; it stays the same in later answers. */
  start: number
}

type Panes = Command<{ paneIds: string[] }, TerminalPaneState[]>
/** With `sessionId`, the run that the person saw: one that was begun since isn't what they meant. */
type RunOfPanes = Command<{ paneIds: string[]; sessionId?: string }, TerminalPaneState[]>

export interface TerminalsCommands {
  set_terminal_interest: Command<{ paneIds: string[]; runtimeKeys: string[] }, null>
  /**
   * With `lines`, the seed holds no more than that of the output's end, behind the modes that are still on; and a view that
   * falls behind is spared lines that would only run through it. One that `wantsBlocks` hears of a shell's commands, and reads
   * by itself what they printed earlier.
   */
  terminal_attach: Command<
    TerminalView & TerminalSize & { binding: PaneBinding | null; lines?: number; wantsBlocks?: boolean },
    TerminalAttachResult
  >
  write_terminal_input: Command<TerminalView & { data: string }, TerminalInputResult>
  /** Whether the shell waits at its prompt and has really run this line: printed text can pretend to be a command. */
  can_rerun_shell_command: Command<{ paneId: string; command: string }, boolean>
  resize_terminal_view: Command<TerminalView & TerminalSize, null>
  /** Tells how much of the output a view has drawn: the backend sends only so far ahead of it. */
  confirm_terminal_output: Command<TerminalView & { epoch: number; offset: number }, null>
  detach_terminal_view: Command<TerminalView, null>

  ensure_terminal_pane: Command<{ request: { paneId: string; binding: PaneBinding } }, TerminalPaneState>
  start_terminal_panes: Panes
  restart_terminal_panes: RunOfPanes
  stop_terminal_panes: RunOfPanes
  drop_terminal_pane: Command<{ paneId: string }, null>
  /**
   * Ends what runs in an environment that is being removed, or only if its folder is gone. Then what no pane shows is
   * forgotten.
   */
  release_env_terminal_runtimes: Command<{ envId: string; onlyIfGone?: true }, null>
  clear_terminal_pane: Command<{ paneId: string }, TerminalPaneState>
  clear_terminal_history: Command<{ key: string }, null>
  stop_session: Command<{ sessionId: string }, null>
  list_terminal_pane_states: Command<null, TerminalPaneState[]>
  list_pane_statuses: Command<null, PaneStatus[]>
  terminal_block_output: Command<
    { paneId: string; blockId: string; endOffset: number | null; maxBytes?: number },
    { startOffset: number; dataBase64: string }
  >
  /** What a terminal shows, for whoever has no view of it; an unknown one shows nothing. Who has read a part of it asks for the rest. */
  read_terminal_log: Command<
    { key: string; after?: { epoch: number; offset: number } },
    Omit<TerminalAttachResult, 'state'>
  >
  search_terminal_pane: Command<
    { key: string; term: string; options: { caseSensitive: boolean; wholeWord: boolean } },
    { matches: TerminalSearchMatch[] }
  >
  set_terminal_colors: Command<TerminalColors, null>
  /** What to say of a script that has ended, or of one command in a shell; null when nobody wants to hear of it. */
  resolve_terminal_runtime_notification: Command<
    { sessionId: string; code: number | null; success: boolean; commandExit: boolean },
    { title: string; body?: string } | null
  >
  kill_processes_on_port: Command<{ port: number }, { port: number; killed: { name: string; pid: number }[] }>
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
    /** Crosses as it is, beside the JSON of the event. */
    data: Uint8Array
    /** How many bytes of the stream `data` stands for, when lines that would only run through were left out. */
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

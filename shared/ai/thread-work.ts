// Work of a thread beside its conversation.
import type { AgentSummary } from './turn-origins.ts'

export type AgentRunOutcome = 'done' | 'failed' | 'stopped' | 'timedOut'
/** A run of a custom agent that the thread called. It has a thread of its own. */
export interface AgentRun {
  runId: string
  threadId: string
  agent: AgentSummary
  title?: string
  /** The agent's current step. */
  statusLine?: string | null
  /** A question to the person in the called agent's own thread. The agent waits for the answer. */
  asks?: string | null
  /** Missing while the agent is running. */
  outcome?: AgentRunOutcome | null
  startedAtMs: number
  finishedAtMs?: number | null
  anchorTurnId?: string
  report?: string | null
  worktree?: { path: string; branch: string; status: 'active' | 'merged' | 'discarded' } | null
  retryOf?: string | null
  worksIn?: 'caller' | 'worktree' | 'readonly'
}

/** A command that keeps running after the agent's turn, such as a development server. */
export interface AiBackgroundTask {
  id: string
  title?: string
  command?: string | null
  name?: string | null
  description?: string | null
  /** "turn" for commands that belong to a turn. */
  taskType: string
  /** "unknown" if nobody told how the command ended. Without `endedAtMs`, it ended with the agent. */
  state: 'running' | 'stopped' | 'failed' | 'completed' | 'unknown'
  canStop: boolean
  showInList: boolean
  anchorTurnId?: string
  /** The tool call that has begun the command. Set only if the command runs longer than its turn. */
  toolCallId?: string
  startedAtMs?: number | null
  endedAtMs?: number | null
  exitCode?: number | null
  summary?: string | null
  outputTail?: string | null
}

export interface AiNextStep {
  id: string
  /** The agent needs an answer before it can continue. */
  blocked: boolean
  recap?: string
  ask?: string
  actions?: { label: string; message?: string; action?: 'mergeWorktree' | 'openPullRequest' }[]
}

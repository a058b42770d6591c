// What runs beside the conversation of a thread, as its view tells it.
import type { AgentSummary } from './turn-origins.ts'

export type AgentRunOutcome = 'done' | 'failed' | 'stopped' | 'timedOut'
/** A custom agent that the thread called, at work in a thread of its own. */
export interface AgentRun {
  runId: string
  threadId: string
  agent: AgentSummary
  title?: string
  statusLine?: string | null
  /** Absent while it runs. */
  outcome?: AgentRunOutcome | null
  startedAtMs: number
  finishedAtMs?: number | null
  anchorTurnId?: string
  report?: string | null
  worktree?: { path: string; branch: string; status: 'active' | 'merged' | 'discarded' } | null
  retryOf?: string | null
  worksIn?: 'caller' | 'worktree' | 'readonly'
}

/** A command that goes on after the agent's turn, such as a development server. */
export interface AiBackgroundTask {
  id: string
  title?: string
  command?: string | null
  name?: string | null
  description?: string | null
  /** "turn" for what belongs to a turn itself. */
  taskType: string
  state: 'running' | 'stopped' | 'failed' | 'completed' | 'unknown'
  canStop: boolean
  showInList: boolean
  anchorTurnId?: string
  startedAtMs?: number | null
  endedAtMs?: number | null
  exitCode?: number | null
  summary?: string | null
  outputTail?: string | null
}

/** What the agent proposes to do next. */
export interface AiNextStep {
  id: string
  /** The agent can't go on without an answer. */
  blocked: boolean
  recap?: string
  ask?: string
  actions?: { label: string; message?: string; action?: 'mergeWorktree' | 'openPullRequest' }[]
}

import type { AiMode } from '../ai-modes.ts'
import type {
  AiSessionPurpose,
  AiSessionStatus,
  AiSessionView,
  PendingInputResolution,
  UnreadBadge,
} from './session-records.ts'

export type AiThreadActivity = 'streaming' | 'needsAttention' | 'planReady' | 'error' | 'completion'
export interface PendingSummary {
  kind: 'permission' | 'question' | 'plan' | 'nextStep' | 'agentCall'
  /** A JSON list that starts with the kind and ends with the request's id. */
  key: string
  requestId: string
  title: string
  preview: string
  createdAtMs: number
  subagentSessionId?: string
  subagentTitle?: string
  toolKind?: string
  planApproval?: boolean
  planApproveOptionId?: string
  allowOnceOptionId?: string
  /** Describes exactly what would be allowed. `detailPartial` is set if that was shortened. */
  detailSummary?: string
  detailPartial?: boolean
}

/** A command in the background of a thread, with the last line of its output. */
export interface BackgroundTaskLine {
  command: string
  output?: string
}

export interface SubagentCell {
  id: string
  status: 'running' | 'needsYou' | 'failed' | 'done' | 'idle'
}

export interface AiThreadSummary {
  threadId: string
  title: string
  firstPrompt: string | null
  provider: string
  cwd: string
  projectRootPath: string | null
  purpose: AiSessionPurpose
  agent: AiSessionView['agent']
  mode: AiMode
  model: string | null
  effort: string | null
  speed: string | null
  totalCostUsd: number
  totalInputTokens: number
  totalOutputTokens: number
  contextUsedTokens: number | null
  contextSize: number | null
  /** The title that an agent or the person gave the thread; null without one. */
  generatedTitle: string | null
  createdAt: string
  updatedAt: string
  turnCount: number
  archived: boolean
  pinned: boolean
  unreadBadge: UnreadBadge | null
  activity: AiThreadActivity | null
  busy: boolean
  status: AiSessionStatus
  error: string | null
  pending: PendingSummary[]
  /** How the latest answered or outdated request ended. */
  lastPendingInputResolution?: PendingInputResolution | null
  /** Identifies the running agent session in events. */
  runtimeSessionKey: string | null
  /** The beginning of the latest answer. */
  snippet: string | null
  /** The end of the latest answer. */
  headline: string | null
  tools: { name: string; state: 'running' | 'failed' | 'done' }[]
  fileChanges: { filesChanged: number; totalAdditions: number; totalDeletions: number } | null
  subagents: { total: number; running: number; needsYou: number }
  background: { running: number }
  /** The first background commands. */
  backgroundTop: BackgroundTaskLine[]
  /** The first of the subagents counted in `subagents`. */
  grid: SubagentCell[]
  lastTurnId: string | null
  /** The turn with the prompt that is being answered, or was answered last. */
  lastPromptId?: string
  lastTurnCompletedAtMs: number | null
  lastTurnStopped?: boolean
  /** The last turn was interrupted by a new prompt and continues with that. */
  lastTurnSteered?: boolean
  /** The agent's latest notification. `link` is set if it leads to something other than the thread. */
  agentNotification: {
    id: string
    title: string
    urgency?: string
    link?: string
    createdAtMs: number
  } | null
  link: AiSessionView['link']
  links: unknown[]
  origin: unknown
}

export interface AiSessionHistoryEntry {
  id: string
  label: string
  generatedTitle: string | null
  provider: string
  cwd: string
  projectRootPath: string | null
  firstPrompt: string | null
  createdAt: string
  updatedAt: string
  turnCount: number
  agent: AiSessionView['agent']
  purpose: AiSessionPurpose
  link: AiSessionView['link']
  links: unknown[]
  origin: unknown
  mode: AiMode
  pinned: boolean
  archived: boolean
  lastActivity: string | null
}

export function threadSummaryToHistoryEntry(summary: AiThreadSummary): AiSessionHistoryEntry {
  const { threadId, title, provider, cwd, projectRootPath, createdAt, updatedAt, turnCount } = summary
  const { agent, purpose, link, links, origin, pinned, archived } = summary
  return {
    id: threadId,
    label: title,
    generatedTitle: title,
    provider,
    cwd,
    projectRootPath,
    firstPrompt: summary.firstPrompt ?? null,
    createdAt,
    updatedAt,
    turnCount,
    agent,
    purpose,
    link,
    links,
    origin,
    mode: summary.mode === 'plan' ? 'plan' : 'agent',
    pinned,
    archived,
    lastActivity: summary.snippet,
  }
}

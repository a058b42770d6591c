import type { AiMode } from '../ai-modes.ts'
import type {
  AiSessionPurpose,
  AiSessionStatus,
  AiSessionView,
  PendingInputResolution,
  UnreadBadge,
} from './session-records.ts'

export type AiThreadActivity = 'streaming' | 'needsAttention' | 'planReady' | 'error' | 'completion'
/** Something in a thread that waits for the person. */
export interface PendingSummary {
  kind: 'permission' | 'question' | 'plan' | 'nextStep' | 'agentCall'
  /** JSON of a list that begins with the kind and ends with the request's id. */
  key: string
  requestId: string
  title: string
  preview: string
  createdAtMs: number
  /** Which of the thread's sub-agents asks, and what it is called. */
  subagentSessionId?: string
  subagentTitle?: string
  toolKind?: string
  planApproval?: boolean
  planApproveOptionId?: string
  allowOnceOptionId?: string
  /** What exactly would be allowed; partial when that is too long to be told here. */
  detailSummary?: string
  detailPartial?: boolean
}

/** A command that runs on in the background of a thread, and the last that it said. */
export interface BackgroundTaskLine {
  command: string
  output?: string
}

/** One of a thread's sub-agents. */
export interface SubagentCell {
  id: string
  status: 'running' | 'needsYou' | 'failed' | 'done' | 'idle'
}

/** What lists show of a thread. */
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
  /** What an agent or the person called the thread; null while nobody has. */
  generatedTitle: string | null
  createdAt: string
  updatedAt: string
  /** What was sent; each has its answer. */
  turnCount: number
  archived: boolean
  pinned: boolean
  unreadBadge: UnreadBadge | null
  activity: AiThreadActivity | null
  busy: boolean
  status: AiSessionStatus
  error: string | null
  pending: PendingSummary[]
  /** How the latest request that no longer waits was dealt with. */
  lastPendingInputResolution?: PendingInputResolution | null
  /** Names the running agent session in events. */
  runtimeSessionKey: string | null
  /** The beginning of the latest answer. */
  snippet: string | null
  /** The end of the latest answer. */
  headline: string | null
  tools: { name: string; state: 'running' | 'failed' | 'done' }[]
  fileChanges: { filesChanged: number; totalAdditions: number; totalDeletions: number } | null
  subagents: { total: number; running: number; needsYou: number }
  background: { running: number }
  /** The first few of them. */
  backgroundTop: BackgroundTaskLine[]
  /** The first of its sub-agents, those that are told of in `subagents`. */
  grid: SubagentCell[]
  lastTurnId: string | null
  /** What is being answered, or was last. */
  lastPromptId?: string
  lastTurnCompletedAtMs: number | null
  /** Somebody stopped it. */
  lastTurnStopped?: boolean
  /** It goes on at once with what the person said meanwhile. */
  lastTurnSteered?: boolean
  /** What its agent told the person last; a link leads to something else than the thread. */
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

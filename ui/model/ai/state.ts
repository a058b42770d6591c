import type { AgentConfigOption, AvailableCommand } from '@shared/ai/agent-options.ts'
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type { PageAiSession } from './page-session.ts'
import { type AiRailState, defaultAiRailState } from './rail-state.ts'

/** Threads with AI agents. */
export interface AiAreaState {
  /** What the page shows or drives, by session key. Held by `holdSession` alone. */
  aiSessions: Record<string, PageAiSession>
  /** Every thread, by its id. */
  aiThreadSummaries: Record<string, AiThreadSummary>
  /** What each agent was last heard to offer, by its id. */
  agentConfigOptions: Record<string, AgentConfigOption[]>
  agentAvailableCommands: Record<string, AvailableCommand[]>
  /** Agents that are being asked what they offer. */
  agentProbing: Record<string, true>
  agentProbeErrors: Record<string, string>
  aiRail: AiRailState
}

export function defaultAiAreaState(
  known: Pick<AiAreaState, 'agentConfigOptions' | 'agentAvailableCommands'>,
): AiAreaState {
  return {
    aiSessions: {},
    aiThreadSummaries: {},
    ...known,
    agentProbing: {},
    agentProbeErrors: {},
    aiRail: defaultAiRailState(),
  }
}

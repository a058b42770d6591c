import type { AgentConfigOption, AvailableCommand } from '@shared/ai/agent-options.ts'
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type { PageAiSession } from './page-session.ts'
import { type AiRailState, defaultAiRailState } from './rail-state.ts'

export interface AiAreaState {
  /** Sessions that the page shows or drives, by session key. Only `holdSession` writes here. */
  aiSessions: Record<string, PageAiSession>
  /** Summaries of all threads, by thread id. */
  aiThreadSummaries: Record<string, AiThreadSummary>
  /** The last known options of each agent, by agent id. */
  agentConfigOptions: Record<string, AgentConfigOption[]>
  agentAvailableCommands: Record<string, AvailableCommand[]>
  /** Agents whose options are being loaded. */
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

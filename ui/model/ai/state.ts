/*
 * Defines the AI part of the page's state and its starting value. Options and commands that are
 * already known are carried into a new state, while sessions, summaries and probe results start
 * empty.
 */
import type { AgentConfigOption, AvailableCommand } from '@shared/ai/agent-options.ts'
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type { PageAiSession } from './page-session.ts'
import { type AiRailState, defaultAiRailState } from './rail-state.ts'

export interface AiAreaState {
  /** Sessions that the page shows or drives, by session key. Only `holdSession` writes here. */
  aiSessions: Record<string, PageAiSession>
  aiThreadSummaries: Record<string, AiThreadSummary>
  agentConfigOptions: Record<string, AgentConfigOption[]>
  agentAvailableCommands: Record<string, AvailableCommand[]>
  /**
   * A key is either present or absent; there is no false entry to check for.
   */
  agentProbing: Record<string, true>
  agentProbeErrors: Record<string, string>
  aiRail: AiRailState
}

export function defaultAiAreaState(
  known: Pick<AiAreaState, 'agentConfigOptions' | 'agentAvailableCommands'>,
): AiAreaState {
  // The empty records are created on each call, so two states don't share them.
  return {
    aiSessions: {},
    aiThreadSummaries: {},
    ...known,
    agentProbing: {},
    agentProbeErrors: {},
    aiRail: defaultAiRailState(),
  }
}

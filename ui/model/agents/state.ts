import type { AgentInfo } from '@shared/contract/agents.ts'

/** The agents that can be used, and their sign-ins. */
export interface AgentsAreaState {
  /** Those that the person uses. */
  availableAgents: AgentInfo[]
  /** All that the catalogue knows. */
  registryAgents: AgentInfo[]
}

export function defaultAgentsAreaState(): AgentsAreaState {
  return { availableAgents: [], registryAgents: [] }
}

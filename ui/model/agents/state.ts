import type { AgentAuthStatus, AgentInfo, AgentRegistryStatus } from '@shared/contract/agents.ts'

/** The agents that can be used, and their sign-ins. */
export interface AgentsAreaState {
  /** Those that the person uses. */
  availableAgents: AgentInfo[]
  /** All that the catalogue knows. */
  registryAgents: AgentInfo[]
  agentRegistryStatus: AgentRegistryStatus
  /** By agent, whichever of its accounts was asked. */
  agentAuthStatuses: Record<string, AgentAuthStatus>
}

export function defaultAgentsAreaState(availableAgents: AgentInfo[] = []): AgentsAreaState {
  return {
    availableAgents,
    registryAgents: [],
    agentRegistryStatus: { state: 'fresh' },
    agentAuthStatuses: {},
  }
}

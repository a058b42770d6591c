import type { AgentAuthStatus, AgentInfo, AgentRegistryStatus } from '@shared/contract/agents.ts'

export interface AgentsAreaState {
  availableAgents: AgentInfo[]
  registryAgents: AgentInfo[]
  agentRegistryStatus: AgentRegistryStatus
  /** The sign-in status of each agent, by the agent's id without the profile. */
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

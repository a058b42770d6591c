import type { AgentAuthStatus, AgentInfo, AgentRegistryStatus } from '@shared/contract/agents.ts'

export interface AgentsAreaState {
  availableAgents: AgentInfo[]
  registryAgents: AgentInfo[]
  agentRegistryStatus: AgentRegistryStatus
  /** Keyed by agent id without the profile. */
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

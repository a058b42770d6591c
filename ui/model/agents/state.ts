type Open = Record<string, unknown>

/** The agents of this machine, by agent id. */
export interface AgentsAreaState {
  agentConfigOptions: Record<string, Open[]>
  agentAvailableCommands: Record<string, Open[]>
  agentProbing: Record<string, boolean>
  agentProbeErrors: Record<string, string>
  agentAuthStatuses: Record<string, Open>
  availableAgents: Open[]
  registryAgents: Open[]
  agentRegistryStatus: { state: string }
}

export function defaultAgentsAreaState(): AgentsAreaState {
  return {
    agentConfigOptions: {},
    agentAvailableCommands: {},
    agentProbing: {},
    agentProbeErrors: {},
    agentAuthStatuses: {},
    availableAgents: [],
    registryAgents: [],
    agentRegistryStatus: { state: 'fresh' },
  }
}

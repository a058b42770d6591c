/** Which agents exist and which can run here. */
export interface AgentRegistrySlice {
  loadAvailableAgents(): Promise<void>
  loadRegistryAgents(): Promise<void>
}

export function createAgentRegistrySlice(): AgentRegistrySlice {
  return {
    async loadAvailableAgents() {},
    async loadRegistryAgents() {},
  }
}

/** Which agents are signed in. */
export interface AgentAuthSlice {
  loadAgentAuthStatuses(): Promise<void>
}

export function createAgentAuthSlice(): AgentAuthSlice {
  return {
    async loadAgentAuthStatuses() {},
  }
}

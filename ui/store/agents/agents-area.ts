import type { AppState } from '@/model/app/app-state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { StoreArea } from '../app/store-area.ts'

/** The agents that can be used, and their sign-ins. */
export interface AgentsOperations {
  loadAvailableAgents: () => Promise<void>
}

export function createAgentsArea(state: AppState): StoreArea<AgentsOperations> {
  async function loadAvailableAgents(): Promise<void> {
    const { agents } = await invokeBackend('get_available_agents')
    state.availableAgents = agents
  }
  return { operations: { loadAvailableAgents }, loads: { refresh: [loadAvailableAgents] } }
}

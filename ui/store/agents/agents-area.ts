/*
 * Builds one store area from a registry slice and an auth slice. Their methods are merged into one
 * set of operations, and two events go straight to a handler of the slice concerned. On refresh,
 * the registry agents are loaded after the available agents, because that call is chained to the
 * first one's promise.
 */
import type { AppState } from '@/model/app/app-state.ts'
import type { StoreArea } from '../app/store-area.ts'
import { type AgentAuthSlice, createAgentAuthSlice } from './agent-auth-slice.ts'
import { type AgentRegistrySlice, createAgentRegistrySlice } from './agent-registry-slice.ts'

export interface AgentsOperations extends AgentRegistrySlice, AgentAuthSlice {}

export function createAgentsArea(
  state: AppState,
  store: Parameters<typeof createAgentRegistrySlice>[1],
): StoreArea<AgentsOperations> {
  const registry = createAgentRegistrySlice(state, store)
  const auth = createAgentAuthSlice(state)
  return {
    operations: { ...registry, ...auth },
    events: {
      'agent-auth:changed': auth.handleAgentAuthChanged,
      'ai-agents:registry-refreshed': registry.applyRegistry,
    },
    loads: {
      refresh: [
        // In this order, because threads show that no agent can run as soon as only the registry is known.
        () => registry.loadAvailableAgents().then(registry.loadRegistryAgents),
        auth.loadAgentAuthStatuses,
      ],
    },
  }
}

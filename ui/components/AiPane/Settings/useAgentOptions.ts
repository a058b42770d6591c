/*
 * Builds the agent list from the settings and the known agents, and recomputes it when either
 * changes.
 */
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { computed, type ComputedRef } from 'vue'
import { type AgentOption, listAgentOptions } from '@/model/agents/agent-options.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { aiAgentPurposes } from '@/settings/agent-purposes.ts'

/** Lists the agents to choose from. `settings` may contain unsaved changes. */
export function useAgentOptions(
  settings: () => AppSettings,
  state: Pick<AppState, 'registryAgents' | 'availableAgents'>,
): ComputedRef<AgentOption[]> {
  return computed(() => {
    const now = settings()
    // Agents already chosen for a purpose are passed along separately. Purposes whose setting
    // isn't a string are left out.
    const chosen = aiAgentPurposes
      .map(({ providerKey }) => now[providerKey])
      .filter(id => typeof id === 'string')
    return listAgentOptions(now, state.registryAgents, state.availableAgents, chosen)
  })
}

/*
 * Asks an agent for its options whenever the chosen agent changes, and exposes what is known so
 * far. The request's result is read from the shared state, not returned here.
 */
import type { AgentConfigOption } from '@shared/ai/agent-options.ts'
import { computed, type ComputedRef, watch } from 'vue'
import type { Velmora } from '@/store/store-slices.ts'

export function useAgentConfigOptions(
  agentId: () => string | null,
  { probeAgentConfigOptions, state }: Pick<Velmora, 'probeAgentConfigOptions' | 'state'>,
): { configOptions: ComputedRef<readonly AgentConfigOption[]>; isProbing: ComputedRef<boolean> } {
  watch(agentId, id => id && void probeAgentConfigOptions(id), { immediate: true })
  return {
    configOptions: computed(() => {
      const id = agentId()
      if (!id) return []
      const known = state.agentConfigOptions[id]
      if (known?.length) return known
      // Until the agent's own entry has options, those of any session with the same agent serve
      // instead.
      const session = Object.values(state.aiSessions).find(
        one => one.provider === id && one.configOptions.length,
      )
      return session?.configOptions ?? []
    }),
    isProbing: computed(() => !!state.agentProbing[agentId() ?? '']),
  }
}

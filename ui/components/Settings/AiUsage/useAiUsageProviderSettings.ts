/*
 * Edits which agents have their usage tracked, in what order, and which limit is shown for each.
 * All changes go to the settings draft. The tracked list may be null there, in which case it is
 * worked out from the available agents; the first real change replaces it with an explicit list.
 * Rows and untracked agents are both computed from that resolved list.
 */
import type { AiUsageProviderLimits } from '@shared/contract/ai-usage.ts'
import { computed, type ComputedRef } from 'vue'
import { isAgentAvailable } from '@/model/agents/agents.ts'
import {
  type AgentLook,
  getAgentNameAndBadge,
  resolveTrackedUsageProviders,
} from '@/model/ai-usage/usage-levels.ts'
import { moveListItem } from '@/model/app/lists.ts'
import { type AiUsageOperations, useAiUsage } from '@/store/ai-usage/ai-usage-area.ts'
import { state } from '@/store/app/state.ts'

export interface UsageProviderRow extends AgentLook {
  id: string
  index: number
  usage?: AiUsageProviderLimits
}
export interface AiUsageProviderSettings {
  runner: AiUsageOperations
  rows: ComputedRef<UsageProviderRow[]>
  untracked: ComputedRef<(AgentLook & { id: string })[]>
  move: (from: string, to: string, placement: 'before' | 'after') => void
  moveBy: (id: string, where: 'top' | 'up' | 'down') => void
  track: (id: string) => void
  stop: (id: string) => void
  /** Chooses which usage limit of an agent is shown. "auto" shows the one with the least left. */
  setWindow: (id: string, windowId: string) => void
}

export function useAiUsageProviderSettings(): AiUsageProviderSettings {
  const runner = useAiUsage()
  const tracked = computed(() =>
    resolveTrackedUsageProviders(state.settingsDraft.aiUsageTrackedProviders, state.availableAgents),
  )
  // Stores an explicit list, so the tracked agents no longer follow from what is available.
  const write = (ids: string[]) => (state.settingsDraft.aiUsageTrackedProviders = ids)
  const look = (id: string) => getAgentNameAndBadge(id, state.availableAgents)
  const untracked = computed(() =>
    state.availableAgents
      .filter(agent => isAgentAvailable(agent) && !tracked.value.includes(agent.id))
      .map(({ id }) => ({ id, ...look(id) })),
  )
  function move(from: string, to: string, placement: 'before' | 'after'): void {
    const next = moveListItem(tracked.value, id => id, from, to, placement)
    // A move that changes nothing isn't written; otherwise dropping a row where it was would turn
    // a null list into a fixed one.
    if (next.join('\n') !== tracked.value.join('\n')) write([...next])
  }
  return {
    runner,
    rows: computed(() =>
      tracked.value.map((id, index) => {
        const usage = runner.aiUsageLimits.value.providers.find(({ providerId }) => providerId === id)
        return { id, index, ...look(id), ...(usage && { usage }) }
      }),
    ),
    untracked,
    move,
    moveBy(id, where) {
      const at = tracked.value.indexOf(id)
      if (at < 0) return
      // With a, b, c, moving b down targets c and places b after it: a, c, b. Moving a up looks at
      // index -1, finds nothing and stops.
      const target = tracked.value[where === 'top' ? 0 : at + (where === 'up' ? -1 : 1)]
      if (target && target !== id) move(id, target, where === 'down' ? 'after' : 'before')
    },
    // Accepts only agents from the untracked list, which rules out duplicates and unavailable
    // agents.
    track: id => untracked.value.some(agent => agent.id === id) && write([...tracked.value, id]),
    stop: id => write(tracked.value.filter(other => other !== id)),
    setWindow(id, windowId) {
      // Fixes the current list first, so the agent whose limit is chosen here stays tracked.
      if (state.settingsDraft.aiUsageTrackedProviders === null) write([...tracked.value])
      // "auto" is stored as a missing entry, so the agent's old entry is taken out first and put
      // back only for a specific limit.
      const { [id]: _, ...others } = state.settingsDraft.aiUsageBarWindows
      state.settingsDraft.aiUsageBarWindows = windowId === 'auto' ? others : { ...others, [id]: windowId }
    },
  }
}

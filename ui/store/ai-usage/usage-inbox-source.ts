/*
 * Turns usage limits into inbox items. The limits are narrowed to the tracked providers, and
 * `items` builds the entries from them for the given time with the threshold from the settings.
 * Settings and agents are read at each call, so changes show without creating the source anew.
 */
import type { AiUsageLimits } from '@shared/contract/ai-usage.ts'
import { computed, type Ref } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { getAgentNameAndBadge } from '@/model/ai-usage/usage-levels.ts'
import { buildUsageLimitItems } from '@/model/inbox/usage-items.ts'
import type { InboxSource } from '../inbox/inbox-source.ts'

export function createUsageInboxSource(
  state: AppState,
  usage: {
    aiUsageLimits: Readonly<Ref<AiUsageLimits>>
    aiUsageLimitsLoaded: Readonly<Ref<boolean>>
    trackedUsageProviders: Readonly<Ref<string[]>>
  },
): InboxSource {
  const providers = computed(() => {
    const tracked = usage.trackedUsageProviders.value
    // Keeps the order of the limits, not that of the tracked ids. A tracked provider without
    // limits yields nothing.
    return usage.aiUsageLimits.value.providers.filter(({ providerId }) => tracked.includes(providerId))
  })
  return {
    prefixes: ['usage:'],
    items: nowMs =>
      buildUsageLimitItems(providers.value, {
        criticalPercentLeft: state.settings.aiUsageCriticalPercentLeft,
        nowMs,
        nameOf: id => getAgentNameAndBadge(id, state.availableAgents).name,
      }),
    // Usage limits are only shown for agents in the list, so the list must be loaded, too.
    isLoaded: () => usage.aiUsageLimitsLoaded.value && state.availableAgents.length > 0,
  }
}

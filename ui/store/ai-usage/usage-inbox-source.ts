import type { AiUsageLimits } from '@shared/contract/ai-usage.ts'
import { computed, type Ref } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { getAgentNameAndBadge } from '@/model/ai-usage/usage-levels.ts'
import type { UndatedInboxItem } from '@/model/inbox/inbox-item.ts'
import { keepEqualItems } from '@/model/inbox/keep-equal-items.ts'
import { buildUsageLimitItems } from '@/model/inbox/usage-items.ts'
import type { InboxSource } from '../inbox/inbox-source.ts'

/** Plans and budgets that are nearly spent, of the agents that the person follows. */
export function createUsageInboxSource(
  state: AppState,
  usage: {
    aiUsageLimits: Readonly<Ref<AiUsageLimits>>
    aiUsageLimitsLoaded: Readonly<Ref<boolean>>
    trackedUsageProviders: Readonly<Ref<string[]>>
  },
): InboxSource {
  const items = computed<readonly UndatedInboxItem[]>(before => {
    if (!state.settings.aiUsageInbox) return keepEqualItems(before, [])
    const tracked = usage.trackedUsageProviders.value
    const providers = usage.aiUsageLimits.value.providers.filter(({ providerId }) =>
      tracked.includes(providerId),
    )
    const options = {
      criticalPercentLeft: state.settings.aiUsageCriticalPercentLeft,
      nowMs: Date.now(),
      nameOf: (id: string) => getAgentNameAndBadge(id, state.availableAgents).name,
    }
    return keepEqualItems(before, buildUsageLimitItems(providers, options))
  })
  return {
    prefixes: ['usage:'],
    items: () => items.value,
    isLoaded: () => usage.aiUsageLimitsLoaded.value,
  }
}

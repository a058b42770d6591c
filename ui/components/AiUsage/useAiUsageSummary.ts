import type { AiUsageProviderLimits, AiUsageTotals, AiUsageWindow } from '@shared/contract/ai-usage.ts'
import { computed, type ComputedRef } from 'vue'
import {
  type AgentLook,
  type AiUsageThresholds,
  formatUsagePercent,
  getAgentNameAndBadge,
  pickUsageBarWindow,
  usageLevel,
  usagePercentLeft,
  usagePercentShown,
} from '@/model/ai-usage/usage-levels.ts'
import type { UsageLevel } from '@/settings/structured-values.ts'
import { type AiUsageOperations, useAiUsage } from '@/store/ai-usage/ai-usage-area.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const BARS = 3

export interface AiUsageProviderSummary {
  provider: AiUsageProviderLimits
  display: AgentLook
  railSlot?: number
  today?: AiUsageTotals
  window: AiUsageWindow | null
}
export interface AiUsageBarFill {
  /** Filled part of the usage bar in percent; null if unknown. */
  fill: number | null
  level: UsageLevel
}
export interface AiUsageSummary {
  runner: AiUsageOperations
  thresholds: ComputedRef<AiUsageThresholds>
  providers: ComputedRef<AiUsageProviderSummary[]>
  bars: ComputedRef<AiUsageBarFill[]>
  label: ComputedRef<string>
  openSettings: () => void
}

export function useAiUsageSummary(): AiUsageSummary {
  const runner = useAiUsage()
  const { openSettingsAt, state } = useVelmora()
  const thresholds = computed(() => ({
    low: state.settings.aiUsageLowPercentLeft,
    critical: state.settings.aiUsageCriticalPercentLeft,
  }))
  const providers = computed(() =>
    runner.trackedUsageProviders.value.map((id, index): AiUsageProviderSummary => {
      const provider = runner.aiUsageLimits.value.providers.find(({ providerId }) => providerId === id) ?? {
        providerId: id,
        windows: [],
        billing: 'unknown',
        sourceState: { kind: 'ok' },
        stale: false,
      }
      const today = runner.aiUsageToday.value.byProvider.find(([providerId]) => providerId === id)?.[1]
      return {
        provider,
        display: getAgentNameAndBadge(id, state.availableAgents),
        ...(index < BARS && { railSlot: index + 1 }),
        ...(today && { today }),
        window: pickUsageBarWindow(provider, state.settings.aiUsageBarWindows[id]),
      }
    }),
  )
  const onRail = computed(() => providers.value.slice(0, BARS))
  const showUsed = () => state.settings.aiUsageShowUsed
  return {
    runner,
    thresholds,
    providers,
    bars: computed(() =>
      onRail.value.map(({ window }) =>
        window
          ? {
              fill: usagePercentShown(window, showUsed()),
              level: usageLevel(usagePercentLeft(window), thresholds.value),
            }
          : { fill: null, level: 'ok' },
      ),
    ),
    label: computed(() => {
      if (!onRail.value.some(({ window }) => window)) return 'AI usage, no data yet'
      const parts = onRail.value.map(
        ({ display, window }) =>
          `${display.name} ${window ? formatUsagePercent(window, showUsed()) : 'no data yet'}`,
      )
      return `AI usage: ${parts.join(', ')}`
    }),
    openSettings: () => void openSettingsAt('ai-usage.tracked-providers'),
  }
}

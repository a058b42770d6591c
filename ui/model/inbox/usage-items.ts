import { formatUsageReset } from '../ai/budget/usage-reset.ts'
import type { UndatedInboxItem } from './inbox-item.ts'
import { INBOX_KINDS } from './item-kinds.ts'

/** A period with a usage limit, and how much of the limit is used. */
export interface UsageWindow {
  id: string
  label: string
  kind: string
  usedPercent: number | null
  resetsAtMs: number | null
}
export interface ProviderUsage {
  providerId: string
  windows: readonly UsageWindow[]
}

function stateOf({ kind, usedPercent }: UsageWindow): string {
  const used = usedPercent ?? 0
  if (used >= 100) return kind === 'budget' ? 'spent' : 'limit reached'
  return `at ${Math.round(100 - used)}% left`
}

/** Creates items only for limits that are nearly reached. */
export function buildUsageLimitItems(
  providers: readonly ProviderUsage[],
  options: { criticalPercentLeft: number; nowMs: () => number; nameOf: (providerId: string) => string },
): UndatedInboxItem[] {
  const { criticalPercentLeft, nameOf } = options
  return providers.flatMap(({ providerId, windows }) =>
    windows.flatMap((window): UndatedInboxItem[] => {
      const { id, label, resetsAtMs, usedPercent } = window
      if (usedPercent === null || !Number.isFinite(usedPercent)) return []
      const left = 100 - Math.min(100, Math.max(0, usedPercent))
      if (left > 0 && left >= criticalPercentLeft) return []
      // `nowMs` is called only if there is a limit, so that others don't depend on the clock.
      if (resetsAtMs !== null && resetsAtMs <= options.nowMs()) return []
      const reset = resetsAtMs === null ? '' : formatUsageReset(resetsAtMs, options.nowMs())
      return [
        {
          key: `usage:${providerId}:${id}`,
          occurrence: resetsAtMs === null ? 'unknown' : String(resetsAtMs),
          kind: 'usageLimit',
          bucket: INBOX_KINDS.usageLimit.bucket,
          projectId: null,
          title: nameOf(providerId),
          subtitle: [`${label} ${stateOf(window)}`, reset].filter(Boolean).join(' · '),
          source: { kind: 'usage', providerId, windowId: id },
        },
      ]
    }),
  )
}

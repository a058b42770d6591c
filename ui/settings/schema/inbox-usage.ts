/*
 * Builds the schema entries for the inbox and for AI usage limits. `amount` and `percent` hold the
 * number rules for budgets and warning levels; the inbox sources are left to imported normalizers.
 */
import { mapRecord, textMap, finiteNumberOrUndefined } from '@shared/value-coercers.ts'
import { normalizeInboxProjectSources, normalizeInboxSources } from '../inbox-sources.ts'
import { choice, off, on } from '../rules.ts'
import type { SettingsEntries, SettingsSchemaEntry } from '../schema-engine.ts'
import { normalizeUsageBarColors } from '../structured-values.ts'

const section = 'ai-usage'
/**
 * Accepts 0 but rejects negative numbers, NaN and Infinity. The result is undefined so that each
 * caller can choose what absence means: the weekly cap turns it into null.
 */
const amount = (raw: unknown) =>
  typeof raw === 'number' && Number.isFinite(raw) && raw >= 0 ? raw : undefined
const percent = (fallback: number): SettingsSchemaEntry<number> => ({
  default: fallback,
  section,
  // With `??`, a 0 counts as a number and doesn't trigger the fallback.
  normalize: raw => finiteNumberOrUndefined(raw) ?? fallback,
})

export const inboxAndUsage = {
  inboxSources: { default: normalizeInboxSources(null), section: 'inbox', normalize: normalizeInboxSources },
  inboxProjectSources: {
    default: {},
    section: 'inbox',
    normalize: (raw, _, context) => normalizeInboxProjectSources(raw, context),
    portability: 'machine',
  },
  aiUsageTrackedProviders: {
    default: null,
    section,
    // Null and an empty list stay distinct: only input that isn't an array becomes null. Single
    // bad items are dropped, so ['a', 3] becomes ['a'].
    normalize: raw => (Array.isArray(raw) ? raw.filter(id => typeof id === 'string') : null),
  },
  aiUsageBarWindows: { default: {}, section, normalize: textMap },
  aiUsageBarColors: { default: normalizeUsageBarColors(null), section, normalize: normalizeUsageBarColors },
  aiUsageShowUsed: on(section),
  aiUsageRailButton: on(section),
  aiUsageLowPercentLeft: percent(30),
  aiUsageCriticalPercentLeft: percent(15),
  aiUsageDailyBudgets: { default: {}, section, normalize: raw => mapRecord(raw, amount) },
  aiUsageWeeklyCap: { default: null, section, normalize: raw => amount(raw) ?? null },
  aiUsageBudgetAction: choice(section, ['notify', 'askFirst', 'block'], 'askFirst'),
  aiUsageInbox: on(section),
  aiUsageSystemNotification: off(section),
} satisfies Partial<SettingsEntries>

/*
 * Keeps the limits that agents have last reported, and builds the list of limits and budgets for
 * the page. A new report is stored under the agent's id, then the whole list is read again and
 * sent out. Reading gathers the ids from settings, sign-ins and today's use, and joins the stored
 * windows of each with its billing and budgets. Ended windows stay in the stored document and are
 * left out on each read.
 */
import { baseAgentId } from '@shared/agent-ids.ts'
import type {
  AiUsageLimits,
  AiUsageProviderLimits,
  AiUsageSourceState,
  AiUsageWindow,
} from '@shared/contract/ai-usage.ts'
import type { AgentAuthStatus } from '@shared/contract/agents.ts'
import { AUTH_KIND, findSignIn } from '../agents/sign-in.ts'
import type { Backend } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { billingOf } from './billing.ts'
import { readBudgets, startOfDay } from './budgets.ts'
import { hasKnownMaker } from './prices.ts'
import { UsageStore } from './usage-store.ts'

const KIND = 'ai-limits'
/** Agents that report how much of their subscription is used. */
const TELLING = ['claude-acp', 'codex-acp']
interface StoredLimits {
  windows: AiUsageWindow[]
  fetchedAtMs: number
}

/**
 * How far two times may be apart and still count as the same. Some agents only report the seconds until a limit begins anew, so
 * the time varies a little.
 */
const SAME_RESET_MS = 2 * 60_000
/**
 * Pairs windows by id and takes all but the reset time from the new report. A known window that
 * the new report lacks is dropped.
 */
export function keepResetTimes(
  known: readonly AiUsageWindow[],
  windows: readonly AiUsageWindow[],
): AiUsageWindow[] {
  return windows.map(window => {
    const before = known.find(({ id }) => id === window.id)?.resetsAtMs ?? null
    // If either time is null, the new value is taken. The comparison is with the time that was
    // kept, so small shifts can't add up unnoticed: from 120,000 ms on, the new time replaces it.
    const isSame =
      before !== null && window.resetsAtMs !== null && Math.abs(before - window.resetsAtMs) < SAME_RESET_MS
    return isSame ? { ...window, resetsAtMs: before } : window
  })
}

export function noteLimits(backend: Backend, agentId: string, windows: AiUsageWindow[]): void {
  const { documents } = backend.database
  // Has to be read before the put below, which replaces this agent's whole document.
  const known = documents.get<StoredLimits>(KIND, agentId)?.windows ?? []
  const stored: StoredLimits = { windows: keepResetTimes(known, windows), fetchedAtMs: Date.now() }
  documents.put(KIND, agentId, stored)
  backend.emit('ai-usage:limits', readLimits(backend))
}

function describe(backend: Backend, providerId: string, now: number): AiUsageProviderLimits {
  const { documents } = backend.database
  const stored = documents.get<StoredLimits>(KIND, providerId)
  const status = findSignIn(documents, providerId)
  const billing = billingOf(documents, providerId)
  // Leaves out periods that have ended, because what was used in them says nothing about the next.
  const plan = (stored?.windows ?? []).filter(({ resetsAtMs }) => resetsAtMs === null || resetsAtMs > now)
  const store = new UsageStore(() => backend.database)
  const isPartial = store.hasUnknownCosts(providerId, startOfDay(now).getTime())
  const hint = hasKnownMaker(providerId) ? ' (partly estimated)' : ' (known costs)'
  // A budget of 0 counts as fully used, which also avoids dividing by zero. Spending 3 of 4
  // dollars gives 75, and overspending gives more than 100.
  const budgets = readBudgets(documents, readSettings(documents), providerId, now).map(
    ({ budgetUsd, id, resetsAtMs, spentUsd }): AiUsageWindow => ({
      id,
      label: (id === 'budget:weekly' ? 'Weekly cap' : 'Daily budget') + (isPartial ? hint : ''),
      kind: 'budget',
      usedPercent: budgetUsd > 0 ? (spentUsd / budgetUsd) * 100 : 100,
      resetsAtMs,
    }),
  )
  let sourceState: AiUsageSourceState = { kind: 'ok' }
  // Being signed out takes precedence over the kind of billing. The state doesn't filter anything:
  // stored windows and budgets are returned with it in each case.
  if (status?.kind === 'none') sourceState = { kind: 'signedOut' }
  else if (billing === 'apiKey' || !TELLING.includes(baseAgentId(providerId)))
    sourceState = { kind: 'unsupported' }
  // The result is stale once at least one stored window has ended and was left out above.
  return {
    providerId,
    windows: [...plan, ...budgets],
    billing,
    ...(status?.label && billing === 'plan' && { planLabel: status.label }),
    sourceState,
    stale: plan.length < (stored?.windows.length ?? 0),
    ...(stored && { fetchedAtMs: stored.fetchedAtMs }),
  }
}
export function readLimits(backend: Backend): AiUsageLimits {
  const { documents } = backend.database
  const now = Date.now()
  const { aiUsageDailyBudgets = {}, aiUsageTrackedProviders } = readSettings(documents)
  const today = new UsageStore(() => backend.database).readToday(startOfDay(now).getTime())
  const known = documents.get<Record<string, AgentAuthStatus>>(AUTH_KIND, 'statuses') ?? {}
  // The same id can come from several sources, and the set lists it once. It keeps the order of
  // insertion, so tracked providers come first.
  const ids = new Set([
    ...(aiUsageTrackedProviders ?? []),
    ...TELLING,
    ...Object.keys(known),
    ...Object.keys(aiUsageDailyBudgets),
    ...today.byProvider.map(([id]) => id),
  ])
  return { providers: [...ids].map(id => describe(backend, id, now)), refreshing: false }
}

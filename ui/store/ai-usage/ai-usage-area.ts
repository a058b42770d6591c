/*
 * Holds the agents' usage limits, today's usage and the usage report, and opens and closes the
 * details view. Limits and today's usage come both from requests and from pushed events, so
 * counters in `last` decide which reply still counts. Two synchronous watchers react to
 * `state.ready` and to the details view: they make running requests outdated and clear or reload
 * what is shown. The same refs also feed an inbox source. The area's `load` skips the reason
 * "start", as the first watcher requests both values once the state is ready.
 */
import { localOffsetMinutes } from '@shared/ai-usage/usage-days.ts'
import type { AiUsageLimits, AiUsageQuery, AiUsageReport, AiUsageToday } from '@shared/contract/ai-usage.ts'
import { computed, type ComputedRef, onScopeDispose, type Ref, ref, shallowRef, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { resolveTrackedUsageProviders } from '@/model/ai-usage/usage-levels.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'
import type { StoreArea } from '../app/store-area.ts'
import { lateArea } from '../late-area.ts'
import type { InboxOperations } from '../inbox/inbox-area.ts'
import { offerInboxSource } from '../inbox/inbox-source.ts'
import type { SettingsDialogSlice } from '../settings/settings-dialog-slice.ts'
import { createUsageInboxSource } from './usage-inbox-source.ts'

const NO_LIMITS: AiUsageLimits = { providers: [], refreshing: false }
const NO_TODAY: AiUsageToday = { byProvider: [] }

export interface AiUsageOperations {
  aiUsageLimits: Readonly<Ref<AiUsageLimits>>
  aiUsageLimitsLoaded: Readonly<Ref<boolean>>
  aiUsageToday: Readonly<Ref<AiUsageToday>>
  aiUsageEnabled: ComputedRef<boolean>
  trackedUsageProviders: ComputedRef<string[]>
  aiUsageReport: Readonly<Ref<AiUsageReport | null>>
  aiUsageReportLoading: Readonly<Ref<boolean>>
  aiUsageReportError: Readonly<Ref<string | null>>
  loadAiUsageLimits: () => Promise<void>
  loadAiUsageToday: () => Promise<void>
  refreshAiUsage: () => Promise<void>
  /** Loads how much the agents were used. Resolves with null if that fails, or if a newer request has replaced this one. */
  fetchAiUsageReport: (query: AiUsageQuery) => Promise<AiUsageReport | null>
  openUsageDetails: () => void
  closeUsageDetails: () => void
  toggleUsageDetails: () => void
}

function createAiUsageArea(
  state: AppState,
  store: Pick<SettingsDialogSlice, 'closeSettings'> & Pick<InboxOperations, 'setInboxOpen'>,
): StoreArea<AiUsageOperations> {
  const limits = shallowRef(NO_LIMITS)
  const isLoaded = ref(false)
  const today = shallowRef(NO_TODAY)
  const report = shallowRef<AiUsageReport | null>(null)
  const isLoading = ref(false)
  const error = ref<string | null>(null)
  // A request raises its counter and remembers the number. If the number differs when the reply
  // arrives, something newer has happened and the reply is dropped.
  const last = { limits: 0, today: 0, ready: 0, report: 0 }
  let isDisposed = false
  onScopeDispose(() => {
    isDisposed = true
  })
  // Checked again when data arrives, since the state may have been reset or the scope disposed
  // while a request was running.
  const isLive = () => state.ready && !isDisposed

  function applyLimits(next: AiUsageLimits): void {
    if (!isLive()) return
    // Outdates requests that are still running. If a request took number 5 and an event raises it
    // to 6, the reply to number 5 is ignored, because the pushed limits are newer.
    last.limits++
    isLoaded.value = true
    limits.value = next
  }
  function applyToday(next: AiUsageToday): void {
    if (!isLive()) return
    last.today++
    today.value = next
  }
  async function loadAiUsageLimits(): Promise<void> {
    const isCurrent = createStaleResultGuard(state)
    if (!isLive()) return
    const own = ++last.limits
    // A failure becomes null, so the last known limits stay in place.
    const reply = await invokeBackend('get_ai_usage_limits').catch(() => null)
    if (reply && isCurrent() && own === last.limits) applyLimits(reply)
  }
  async function loadAiUsageToday(): Promise<void> {
    const isCurrent = createStaleResultGuard(state)
    if (!isLive()) return
    const own = ++last.today
    const reply = await invokeBackend('get_ai_usage_today').catch(() => null)
    if (reply && isCurrent() && own === last.today) applyToday(reply)
  }
  watch(
    () => state.ready,
    ready => {
      // Raised on both changes, to ready and to not ready, before new requests take their numbers.
      // Replies asked for under the previous state can't match any more.
      last.limits++
      last.today++
      last.ready++
      if (ready) {
        void loadAiUsageLimits()
        void loadAiUsageToday()
        return
      }
      isLoaded.value = false
      limits.value = NO_LIMITS
      today.value = NO_TODAY
    },
    { immediate: true, flush: 'sync' },
  )
  watch(
    [() => state.ready, () => state.usageDetailsOpen],
    ([ready]) => {
      // Opening or closing the details gives up a running report. The outdated fetch returns
      // without touching the loading flag, so the flag has to be lowered here. The last report
      // itself stays until the state is no longer ready.
      last.report++
      isLoading.value = false
      error.value = null
      if (!ready) report.value = null
    },
    { flush: 'sync' },
  )

  function openUsageDetails(): void {
    // The details replace settings, inbox and disk space, so these are closed first. Closing the
    // settings isn't waited for.
    if (state.settingsOpen) void store.closeSettings()
    store.setInboxOpen(false)
    state.diskSpaceOpen = false
    state.usageDetailsOpen = true
  }
  const trackedUsageProviders = computed(() =>
    resolveTrackedUsageProviders(state.settings.aiUsageTrackedProviders, state.availableAgents),
  )
  // One object for both uses, so the inbox and the operations read the same refs.
  const known = { aiUsageLimits: limits, aiUsageLimitsLoaded: isLoaded, trackedUsageProviders }
  offerInboxSource(createUsageInboxSource(state, known))
  const closeUsageDetails = () => void (state.usageDetailsOpen = false)
  return {
    operations: {
      ...known,
      aiUsageToday: today,
      aiUsageEnabled: computed(() => state.ready),
      aiUsageReport: report,
      aiUsageReportLoading: isLoading,
      aiUsageReportError: error,
      loadAiUsageLimits,
      loadAiUsageToday,
      async refreshAiUsage() {
        if (!isLive()) return
        // If the state was reset during the refresh, the watcher has taken care of loading, and
        // this call stops.
        const own = last.ready
        const isDone = await invokeBackend('refresh_ai_usage_limits', { providerId: null }).then(
          () => true,
          () => false,
        )
        if (isDone && own === last.ready) await loadAiUsageLimits()
      },
      async fetchAiUsageReport(query) {
        if (!isLive()) return null
        const own = ++last.report
        // Doesn't ask for `state.ready`, because the watcher raises the counter when that changes.
        const isCurrent = () => own === last.report && !isDisposed
        isLoading.value = true
        error.value = null
        // Days depend on the time zone, so the query carries the user's offset from UTC.
        const asked = { ...query, utcOffsetMinutes: localOffsetMinutes() }
        const reply = await invokeBackend('get_ai_usage_report', { query: asked }).catch(() => null)
        // A newer fetch owns the loading flag by now. With two fetches in a row, the first returns
        // null here and the second lowers the flag.
        if (!isCurrent()) return null
        // On failure the previous report stays, next to the error.
        if (reply) report.value = reply
        else error.value = 'Usage report unavailable'
        isLoading.value = false
        return reply
      },
      openUsageDetails,
      closeUsageDetails,
      toggleUsageDetails: () => (state.usageDetailsOpen ? closeUsageDetails() : openUsageDetails()),
    },
    events: { 'ai-usage:limits': applyLimits, 'ai-usage:today': applyToday },
    loads: {
      load: [({ reason }) => reason !== 'start' && Promise.all([loadAiUsageLimits(), loadAiUsageToday()])],
    },
  }
}

export const useAiUsage = lateArea(createAiUsageArea)

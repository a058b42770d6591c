/*
 * Loads the cleanup log of the last days and merges it with entries that arrive live while
 * requests are under way. A change of activity, period, setting or revealed ID discards everything
 * and loads anew, whereas a live entry is put into the shown log at once and then confirmed by
 * another load. Both paths share a request counter, so that an answer counts only if no newer
 * request or reset came after it. The trigger filter works on the loaded entries and needs no
 * request.
 */
import { toErrorMessage } from '@shared/errors.ts'
import type {
  DiskCleanupLog,
  DiskCleanupLogEntry,
  DiskCleanupTriggerKind,
} from '@shared/contract/disk-space.ts'
import { computed, type ComputedRef, onScopeDispose, type Ref, ref, shallowRef, watch } from 'vue'
import { useDiskSpace } from '@/store/disk-space/disk-space-area.ts'

export type DiskLogTriggerKey = DiskCleanupTriggerKind | 'dryRun'
export const diskLogTriggerLabels: Readonly<Record<DiskLogTriggerKey, string>> = {
  manual: 'Manual',
  worktreeFinished: 'Worktree finished',
  pressureSoft: 'Disk pressure · soft',
  pressureHard: 'Disk pressure · hard',
  worktreeCap: 'Worktree cap',
  dryRun: 'Dry run',
}
/**
 * A dry run counts as its own kind, whatever triggered it, so it doesn't appear under the label of
 * its trigger.
 */
export const diskLogTriggerKey = ({ dryRun, trigger }: DiskCleanupLogEntry): DiskLogTriggerKey =>
  dryRun ? 'dryRun' : trigger.kind

export type LogDays = 7 | 30 | 90
const DAY = 86_400_000
const LIMIT = 200
/** Number of entries to load when an older one is searched. */
const SEARCH_LIMIT = 2000

export interface DiskCleanupLogView {
  days: Ref<LogDays>
  trigger: Ref<DiskLogTriggerKey | 'all'>
  log: Readonly<Ref<DiskCleanupLog | null>>
  entries: ComputedRef<DiskCleanupLogEntry[]>
  loading: Readonly<Ref<boolean>>
  error: Ref<string>
}

export function useDiskCleanupLog(
  isActive: () => boolean,
  revealedId: () => string | undefined,
): DiskCleanupLogView {
  const { diskLogEntry, diskSpaceEnabled, fetchDiskLog } = useDiskSpace()
  const days = ref<LogDays>(30)
  const trigger = ref<DiskLogTriggerKey | 'all'>('all')
  const log = shallowRef<DiskCleanupLog | null>(null)
  const [loading, error] = [ref(false), ref('')]
  /** New entries since the log was requested, by ID. The answer may not contain them. */
  const pending = new Map<string, DiskCleanupLogEntry>()
  let fromMs = 0
  let request = 0
  // Raising the counter makes a load that is still under way drop its answer.
  onScopeDispose(() => request++)
  const isOpen = () => isActive() && diskSpaceEnabled.value

  async function load(): Promise<void> {
    const own = ++request
    loading.value = true
    error.value = ''
    try {
      const reply = await fetchDiskLog({ fromMs, limit: LIMIT })
      if (own !== request) return
      const wanted = revealedId()
      const find = (entries: Iterable<DiskCleanupLogEntry>) => [...entries].find(({ id }) => id === wanted)
      // The revealed entry is first looked for in what is at hand. Only if it is in none of these
      // places does a second, larger request follow.
      let revealed = wanted && (pending.get(wanted) ?? find(log.value?.entries ?? []) ?? find(reply.entries))
      if (wanted && !revealed) {
        const { entries } = await fetchDiskLog({ fromMs, limit: SEARCH_LIMIT })
        if (own !== request) return
        revealed = find(entries)
      }
      // A pending entry wins over the one with the same ID in the answer, which may have been put
      // together earlier.
      const newest = [...pending.values(), ...reply.entries.filter(({ id }) => !pending.has(id))]
        .toSorted(byStart)
        .slice(0, LIMIT)
      // An older revealed entry is added beyond the limit, so the list can hold 201 entries
      // instead of 200.
      const entries = revealed && !newest.includes(revealed) && !find(newest) ? [...newest, revealed] : newest
      log.value = { ...reply, entries: entries.toSorted(byStart) }
    } catch (failure) {
      if (own === request) error.value = toErrorMessage(failure)
    }
    if (own === request) loading.value = false
  }
  watch(
    [isActive, days, diskSpaceEnabled, revealedId],
    () => {
      // The dropped load no longer resets the loading flag itself, so this has to be done here,
      // even if no new load follows.
      request++
      loading.value = false
      pending.clear()
      if (!isOpen()) return
      // The start stays fixed until the next reset, so later loads cover the same period. For 7
      // days it lies 604,800,000 ms back.
      fromMs = Date.now() - days.value * DAY
      log.value = null
      void load()
    },
    { immediate: true },
  )
  // The sync flush handles each entry on its own. A batched watcher would see only the last of
  // several that arrive in one tick.
  watch(
    diskLogEntry,
    entry => {
      if (!entry || !isOpen() || entry.startedAtMs < fromMs) return
      pending.set(entry.id, entry)
      if (log.value) {
        const others = log.value.entries.filter(({ id }) => id !== entry.id)
        log.value = { ...log.value, entries: [entry, ...others] }
      }
      void load()
    },
    { flush: 'sync' },
  )

  return {
    days,
    trigger,
    log,
    entries: computed(() =>
      (log.value?.entries ?? []).filter(
        entry => trigger.value === 'all' || diskLogTriggerKey(entry) === trigger.value,
      ),
    ),
    loading,
    error,
  }
}
const byStart = (one: DiskCleanupLogEntry, other: DiskCleanupLogEntry) => other.startedAtMs - one.startedAtMs

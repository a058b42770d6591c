/*
 * Formats how long an entry of the run tree has taken, from the elapsed timer or, if that gives 0,
 * from the entry's timestamps.
 */
import { computed, type ComputedRef } from 'vue'
import { useElapsedMs } from '@/components/Common/Time/useElapsedMs.ts'
import type { AiRunTreeEntry } from '@/model/ai/runs/run-tree.ts'
import { formatDuration } from '@/model/app/texts/formats.ts'

export function useEntryDuration(entry: () => AiRunTreeEntry, isRunning: () => boolean): ComputedRef<string> {
  const elapsed = useElapsedMs(isRunning, () => entry().announcedAtMs)
  return computed(() => {
    // Announced at 2000 and changed at 5000 gives 3000 ms. A change before the announcement gives
    // 0.
    const { announcedAtMs, stateChangedAtMs } = entry()
    return formatDuration(elapsed.value || Math.max(0, stateChangedAtMs - announcedAtMs))
  })
}

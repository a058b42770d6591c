/*
 * Runs the commands of outside entries one after the other and records an outcome for each under
 * its entry key. Sensitive entries must be acknowledged before a run can start. A failure doesn't
 * hold up the entries after it, but a cancelled command ends the run. Outcomes and
 * acknowledgements last until the reset.
 */
import type { DiskOutsideCommandResult, DiskOutsideEntry } from '@shared/contract/disk-space.ts'
import { diskEntryKey } from '@shared/disk-space/items.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { computed, type ComputedRef, reactive, type Ref, ref, shallowRef } from 'vue'
import { useDiskSpace } from '@/store/disk-space/disk-space-area.ts'

export interface OutsideCommandOutcome {
  result?: DiskOutsideCommandResult
  error?: string
}
export interface DiskOutsideCommands {
  acknowledged: ReadonlySet<string>
  outcomes: ReadonlyMap<string, OutsideCommandOutcome>
  current: Readonly<Ref<DiskOutsideEntry | null>>
  running: Readonly<Ref<boolean>>
  stopping: Readonly<Ref<boolean>>
  stopError: Readonly<Ref<string>>
  pending: ComputedRef<DiskOutsideEntry[]>
  sensitive: ComputedRef<DiskOutsideEntry[]>
  acknowledgedAll: ComputedRef<boolean>
  toggleAck: (entry: DiskOutsideEntry) => void
  reset: () => void
  run: () => Promise<void>
  stop: () => Promise<void>
}

export function useDiskOutsideCommands(entries: () => readonly DiskOutsideEntry[]): DiskOutsideCommands {
  const { cancelDiskOutsideCommand, runDiskOutsideCommand, scanDisk } = useDiskSpace()
  const acknowledged = reactive(new Set<string>())
  const outcomes = reactive(new Map<string, OutsideCommandOutcome>())
  const current = shallowRef<DiskOutsideEntry | null>(null)
  const [running, stopping, stopError] = [ref(false), ref(false), ref('')]

  // Only success takes an entry off this list, so another run repeats the failed and cancelled
  // ones.
  const pending = computed(() =>
    entries().filter(entry => !outcomes.get(diskEntryKey(entry))?.result?.success),
  )
  // Entries that already succeeded no longer count. An empty list is acknowledged, too.
  const acknowledgedAll = computed(() =>
    pending.value.every(entry => !entry.run?.sensitive || acknowledged.has(diskEntryKey(entry))),
  )
  return {
    acknowledged,
    outcomes,
    current,
    running,
    stopping,
    stopError,
    pending,
    sensitive: computed(() => entries().filter(({ run }) => run?.sensitive)),
    acknowledgedAll,
    toggleAck(entry) {
      const key = diskEntryKey(entry)
      if (!acknowledged.delete(key)) acknowledged.add(key)
    },
    reset() {
      acknowledged.clear()
      outcomes.clear()
      current.value = null
      running.value = stopping.value = false
    },
    async run() {
      if (running.value || !acknowledgedAll.value) return
      running.value = true
      // The loop keeps the list it started with. When the first of three entries succeeds, the
      // computed list shrinks to two, but the loop still goes on to the second.
      for (const entry of pending.value) {
        const key = diskEntryKey(entry)
        current.value = entry
        try {
          const result = await runDiskOutsideCommand(entry.command, acknowledged.has(key))
          outcomes.set(key, { result })
          // The new scan isn't awaited, and its failure is ignored, as the command itself has
          // succeeded.
          if (result.success) void scanDisk([entry.path]).catch(() => {})
          if (result.cancelled) break
        } catch (failure) {
          // An error is recorded like a result, and the loop continues with the next entry.
          outcomes.set(key, { error: toErrorMessage(failure) })
        }
      }
      current.value = null
      running.value = stopping.value = false
    },
    async stop() {
      stopping.value = true
      stopError.value = ''
      try {
        // After a successful cancel the flag stays set until the run clears it at its end. Only a
        // failed cancel clears it here, so that the user can try again.
        await cancelDiskOutsideCommand()
      } catch (failure) {
        stopping.value = false
        stopError.value = toErrorMessage(failure)
      }
    },
  }
}

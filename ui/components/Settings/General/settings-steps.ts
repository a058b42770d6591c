/*
 * Compares the current settings with those that an undo or redo would restore, and describes the
 * difference. Both steps are computed, so they follow each change of the settings or of the
 * history.
 */
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { computed, type ComputedRef } from 'vue'
import { describeSettingsChange, type SettingsChangeDescription } from '@/settings/search/describe-change.ts'
import { changedSettingsForHistory } from '@/settings/settings-snapshots.ts'
import { settingsEntries } from '@/store/settings/settings-entries.ts'
import { useVelmora } from '@/store/useVelmora.ts'

type Step = ComputedRef<SettingsChangeDescription | null>

/** Describes the settings that the next undo and redo would change. Agents and templates aren't part of this history. */
export function useSettingsSteps(): { undoStep: Step; redoStep: Step } {
  const { settingsAfterRedo, settingsAfterUndo, state } = useVelmora()
  function describe(after: AppSettings | null): SettingsChangeDescription | null {
    // The current settings are the starting point in both directions. If a value went from 12 to
    // 14, the undo step describes 14 to 12.
    const before = state.settings
    const keys = after ? changedSettingsForHistory(before, after) : []
    // Null means that there is no such step or that it would change none of the compared settings.
    return after && keys.length
      ? describeSettingsChange({ keys, before, after }, after, settingsEntries.value)
      : null
  }
  return {
    undoStep: computed(() => describe(settingsAfterUndo.value)),
    redoStep: computed(() => describe(settingsAfterRedo.value)),
  }
}

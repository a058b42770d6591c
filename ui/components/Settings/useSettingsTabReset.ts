import { computed, type ComputedRef } from 'vue'
import { askConfirmation } from '@/store/app/confirmation.ts'
import { modifiedSettingsEntries } from '@/store/settings/settings-entries.ts'
import { applySettingsEntryResets } from './Fields/useSettingsEntryReset.ts'

/** Puts everything on a tab back, after asking. */
export function useSettingsTabReset(
  tab: () => string,
  label: () => string,
): { changedCount: ComputedRef<number>; resetTab: () => Promise<void> } {
  const changed = computed(() => modifiedSettingsEntries.value.filter(entry => entry.tab === tab()))
  const changedCount = computed(() => changed.value.length)
  return {
    changedCount,
    async resetTab() {
      const entries = changed.value
      const count = entries.length
      if (!count) return
      const confirmed = await askConfirmation({
        title: `Reset ${label()} to defaults?`,
        description:
          count === 1
            ? 'Puts 1 setting back to its default.'
            : `Puts ${count} settings back to their defaults.`,
        confirmLabel: 'Reset',
        confirmColor: 'error',
      })
      if (confirmed === true) await applySettingsEntryResets(entries)
    },
  }
}

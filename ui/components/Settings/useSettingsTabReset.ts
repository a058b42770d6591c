import { computed, type ComputedRef } from 'vue'
import { listWords } from '@/model/app/texts/formats.ts'
import type { SettingsSearchEntry } from '@/settings/search/entry.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import { state } from '@/store/app/state.ts'
import { modifiedSettingsEntries } from '@/store/settings/settings-entries.ts'
import { applySettingsEntryResets } from './Fields/useSettingsEntryReset.ts'

/** Names the lists, such as accounts or servers, whose items a reset deletes. */
function describeDeletion(entries: readonly SettingsSearchEntry[]): string {
  const isList = (value: unknown) => Array.isArray(value) && typeof value[0] === 'object'
  const lists = entries.filter(({ keys = [] }) => keys.some(key => isList(state.settingsDraft[key])))
  const names = lists.map(({ label }) => `“${label}”`)
  return names.length ? ` What you added under ${listWords(names)} is deleted.` : ''
}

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
          (count === 1
            ? 'Puts 1 setting back to its default.'
            : `Puts ${count} settings back to their defaults.`) + describeDeletion(entries),
        confirmLabel: 'Reset',
        confirmColor: 'error',
      })
      if (confirmed === true) await applySettingsEntryResets(entries)
    },
  }
}

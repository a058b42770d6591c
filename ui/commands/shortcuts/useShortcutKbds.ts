import { computed, type ComputedRef } from 'vue'
import { getShortcutKeyCaps } from '@/settings/shortcuts/labels.ts'
import { resolveEffectiveShortcutBindings } from '@/settings/shortcuts/shortcut-commands.ts'
import { getKeyboardShortcutProfile } from '@/settings/shortcuts/shortcut-environment.ts'
import { state } from '@/store/app/state.ts'

// One table for all tooltips and menus of the page.
const bindings = computed(() =>
  resolveEffectiveShortcutBindings(state.settings.keyboardShortcuts, getKeyboardShortcutProfile()),
)

/** The keys of a command as it is bound now, to be drawn beside its name. */
export function useShortcutKbds(commandId: () => string): ComputedRef<string[]> {
  return computed(() => getShortcutKeyCaps(bindings.value[commandId()]))
}

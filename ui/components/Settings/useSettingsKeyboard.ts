import { landInDialog } from '@/commands/shortcuts/landing.ts'
import { useLocalShortcuts } from '@/commands/shortcuts/local-shortcuts.ts'
import { isEditableElement, isPageLevelTarget } from '@/commands/shortcuts/scope-resolution.ts'
import { hearSpareKeys } from '@/commands/shortcuts/window-keys.ts'
import { typesCharacter } from '@/settings/shortcuts/event-key.ts'

interface SettingsCommands {
  undoSettings: () => boolean
  redoSettings: () => boolean
  redoSettingsAlt: () => boolean
  nextSettingsSection: () => boolean
  previousSettingsSection: () => boolean
  focusSettingsSearch: () => boolean
}

/** Shortcuts of the settings. Each command returns whether there was anything to do. */
export function useSettingsKeyboard(
  active: () => boolean,
  surface: () => HTMLElement | null,
  { nextSettingsSection, previousSettingsSection, ...others }: SettingsCommands,
): void {
  const stepSections = useLocalShortcuts('settingsModal', { nextSettingsSection, previousSettingsSection })
  const doOthers = useLocalShortcuts('settingsModal', others)
  hearSpareKeys(event => {
    const { key, target } = event
    // Just after the settings were opened, no element in them has the focus yet.
    const isOnPage = isPageLevelTarget(target) || (target as Element).contains(surface())
    if (!active() || !(isOnPage || surface()?.contains(target as Element))) return
    stepSections(event)
    // Text fields have their own undo.
    if (!isEditableElement(target)) doOthers(event)
    const isLetter = /^[\p{L}\p{N}]$/u.test(key) && typesCharacter(event)
    if (!isOnPage || !isLetter || event.defaultPrevented) return
    // A letter starts a search. The browser inserts it into the search field if this is focused during `keydown`.
    const before = document.activeElement
    if (others.focusSettingsSearch()) void landInDialog(before)
  })
}

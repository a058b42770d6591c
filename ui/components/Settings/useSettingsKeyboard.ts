import { landInDialog } from '@/commands/shortcuts/landing.ts'
import { useLocalShortcuts } from '@/commands/shortcuts/local-shortcuts.ts'
import { isEditableElement, isPageLevelTarget } from '@/commands/shortcuts/scope-resolution.ts'
import { hearSpareKeys } from '@/commands/shortcuts/window-keys.ts'

interface SettingsCommands {
  undoSettings: () => boolean
  redoSettings: () => boolean
  redoSettingsAlt: () => boolean
  nextSettingsSection: () => boolean
  previousSettingsSection: () => boolean
  focusSettingsSearch: () => boolean
}

/** The settings' own keys. Each command answers whether there was anything to do. */
export function useSettingsKeyboard(
  active: () => boolean,
  surface: () => HTMLElement | null,
  { nextSettingsSection, previousSettingsSection, ...others }: SettingsCommands,
): void {
  const stepSections = useLocalShortcuts('settingsModal', { nextSettingsSection, previousSettingsSection })
  const doOthers = useLocalShortcuts('settingsModal', others)
  hearSpareKeys(event => {
    const { altKey, ctrlKey, key, metaKey, target } = event
    // The page has the focus when the settings open, before anything in it.
    const isOnPage = isPageLevelTarget(target) || (target as Element).contains(surface())
    if (!active() || !(isOnPage || surface()?.contains(target as Element))) return
    stepSections(event)
    // A text field keeps its own undo.
    if (!isEditableElement(target)) doOthers(event)
    const isLetter = /^[\p{L}\p{N}]$/u.test(key) && !ctrlKey && !metaKey && !altKey
    if (!isOnPage || !isLetter || event.defaultPrevented) return
    // The browser types the letter into the field that has the focus after this event.
    const before = document.activeElement
    if (others.focusSettingsSearch()) void landInDialog(before)
  })
}

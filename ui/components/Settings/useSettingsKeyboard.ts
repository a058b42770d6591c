import { useEventListener } from '@vueuse/core'
import { useLocalShortcuts } from '@/commands/shortcuts/local-shortcuts.ts'
import { isEditableElement, isPageLevelTarget } from '@/commands/shortcuts/scope-resolution.ts'

interface SettingsCommands {
  undoSettings: () => boolean
  redoSettings: () => boolean
  redoSettingsAlt: () => boolean
  nextSettingsSection: () => boolean
  previousSettingsSection: () => boolean
  focusSettingsSearch: () => boolean
  /** Adds to what is looked for while the field for it is still to come. */
  searchFor: (text: string) => unknown
}

/** The settings' own keys. Each command answers whether there was anything to do. */
export function useSettingsKeyboard(
  active: () => boolean,
  surface: () => HTMLElement | null,
  { nextSettingsSection, previousSettingsSection, searchFor, ...others }: SettingsCommands,
): void {
  const stepSections = useLocalShortcuts('settingsModal', { nextSettingsSection, previousSettingsSection })
  const doOthers = useLocalShortcuts('settingsModal', others)
  // The keyboard may be nowhere, as after a press of a button that is disabled now.
  useEventListener(
    window,
    'keydown',
    event => {
      const { target } = event
      // The dialog around the settings has the keyboard when they open.
      const isOnNothing = isPageLevelTarget(target) || (target as Element).contains(surface())
      if (!active() || !(isOnNothing || surface()?.contains(target as Element))) return
      stepSections(event)
      // A text field keeps its own undo.
      if (!isEditableElement(target)) doOthers(event)
      // Who opens the settings and types looks for something.
      const isLetter = /^[\p{L}\p{N}]$/u.test(event.key) && !event.ctrlKey && !event.metaKey && !event.altKey
      if (!isOnNothing || !isLetter || event.defaultPrevented) return
      if (!others.focusSettingsSearch() || isEditableElement(document.activeElement)) return
      event.preventDefault()
      searchFor(event.key)
    },
    { capture: true },
  )
}

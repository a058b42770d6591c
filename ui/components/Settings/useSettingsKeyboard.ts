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
}

/** The settings' own keys. Each command answers whether there was anything to do. */
export function useSettingsKeyboard(
  active: () => boolean,
  surface: () => HTMLElement | null,
  { nextSettingsSection, previousSettingsSection, ...others }: SettingsCommands,
): void {
  const stepSections = useLocalShortcuts('settingsModal', { nextSettingsSection, previousSettingsSection })
  const doOthers = useLocalShortcuts('settingsModal', others)
  // The keyboard may be nowhere, as after a press of a button that is disabled now.
  useEventListener(
    window,
    'keydown',
    event => {
      const { target } = event
      const isInside = isPageLevelTarget(target) || surface()?.contains(target as Element)
      if (!active() || !isInside) return
      stepSections(event)
      // A text field keeps its own undo.
      if (!isEditableElement(target)) doOthers(event)
      // Who opens the settings and types looks for something.
      const isOnNothing = isPageLevelTarget(target) || target === surface()
      const isLetter = /^[\p{L}\p{N}]$/u.test(event.key) && !event.ctrlKey && !event.metaKey && !event.altKey
      if (isOnNothing && isLetter && !event.defaultPrevented) others.focusSettingsSearch()
    },
    { capture: true },
  )
}

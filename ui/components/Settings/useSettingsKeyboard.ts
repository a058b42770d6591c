import { nextTick, watch } from 'vue'
import { takeLanded } from '@/commands/shortcuts/landing.ts'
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
  /** Until its width is known, the search may move to another place. */
  isLaidOut: () => boolean
}

/** The settings' own keys. Each command answers whether there was anything to do. */
export function useSettingsKeyboard(
  active: () => boolean,
  surface: () => HTMLElement | null,
  { isLaidOut, nextSettingsSection, previousSettingsSection, ...others }: SettingsCommands,
): void {
  const stepSections = useLocalShortcuts('settingsModal', { nextSettingsSection, previousSettingsSection })
  const doOthers = useLocalShortcuts('settingsModal', others)
  function lookFor(text: string): void {
    if (!text || !others.focusSettingsSearch()) return
    // The keyboard may have been taken from there in the middle of a word.
    const field = document.activeElement
    if (field instanceof HTMLInputElement) field.setSelectionRange(field.value.length, field.value.length)
    document.execCommand('insertText', false, text)
  }
  watch(
    () => active() && isLaidOut(),
    async isReady => {
      if (!isReady) return
      // The dialog around them takes the keyboard first.
      await nextTick()
      lookFor(takeLanded())
    },
    { flush: 'post', immediate: true },
  )
  // The keyboard may be nowhere, as after a press of a button that is disabled now.
  hearSpareKeys(event => {
    const { target } = event
    // The dialog around the settings has the keyboard when they open.
    const isOnNothing = isPageLevelTarget(target) || (target as Element).contains(surface())
    if (!active() || !(isOnNothing || surface()?.contains(target as Element))) return
    stepSections(event)
    // A text field keeps its own undo.
    if (!isEditableElement(target)) doOthers(event)
    // Letters typed as the settings open are a search.
    const isLetter = /^[\p{L}\p{N}]$/u.test(event.key) && !event.ctrlKey && !event.metaKey && !event.altKey
    if (!isOnNothing || !isLetter || event.defaultPrevented) return
    event.preventDefault()
    lookFor(event.key)
  })
}

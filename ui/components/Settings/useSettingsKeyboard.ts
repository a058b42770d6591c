import { useEventListener } from '@vueuse/core'
import { findShortcutActionsForEvent } from '@/commands/shortcuts/key-events.ts'
import { useShortcutBindings } from '@/commands/shortcuts/shortcut-labels.ts'
import { isCapturingShortcut } from '@/commands/shortcuts/dispatcher.ts'

type SettingsCommand =
  | 'undoSettings'
  | 'redoSettings'
  | 'redoSettingsAlt'
  | 'nextSettingsSection'
  | 'previousSettingsSection'
  | 'focusSettingsSearch'
/** Works while a text field has the focus, which keeps its own undo. */
const ANYWHERE: readonly string[] = ['nextSettingsSection', 'previousSettingsSection']
const EDITABLE = 'input, textarea, select, [contenteditable]:not([contenteditable="false"])'

/** The settings' own keys. Each command answers whether there was anything to do. */
export function useSettingsKeyboard(
  active: () => boolean,
  surface: () => HTMLElement | null,
  commands: Record<SettingsCommand, () => boolean>,
): void {
  const bindings = useShortcutBindings()
  useEventListener(
    window,
    'keydown',
    event => {
      if (!active() || event.defaultPrevented || event.isComposing || event.repeat) return
      if (isCapturingShortcut.value) return
      const target = event.target instanceof Element ? event.target : null
      const isInside = !target || target === document.body || surface()?.contains(target)
      if (!isInside) return
      const [id] = findShortcutActionsForEvent(event, bindings.value, ['settingsModal'])
      if (!id || !Object.hasOwn(commands, id)) return
      if (!ANYWHERE.includes(id) && target?.closest(EDITABLE)) return
      if (!commands[id as SettingsCommand]()) return
      event.preventDefault()
      event.stopPropagation()
    },
    { capture: true },
  )
}

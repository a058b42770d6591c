import { computed, type ComputedRef } from 'vue'
import { useLayoutMode } from '@/store/app/layout-mode.ts'
import { state } from '@/store/app/state.ts'
import {
  isMacPlatform,
  normalizeShortcutBinding,
  parseShortcutBinding,
} from '@/settings/shortcuts/binding-text.ts'
import {
  resolveEffectiveShortcutBindings,
  type ShortcutBindings,
} from '@/settings/shortcuts/shortcut-commands.ts'
import { getKeyboardShortcutProfile } from '@/settings/shortcuts/shortcut-environment.ts'

const MAC_MODIFIERS: readonly [string, string][] = [
  ['Ctrl', '⌃'],
  ['Alt', '⌥'],
  ['Shift', '⇧'],
  ['Mod', '⌘'],
  ['Meta', '⌘'],
]
const MAC_KEYS: Readonly<Record<string, string>> = {
  Enter: '↩',
  Backspace: '⌫',
  Delete: '⌦',
  Escape: '⎋',
  Tab: '⇥',
  ArrowLeft: '←',
  ArrowRight: '→',
  ArrowUp: '↑',
  ArrowDown: '↓',
  PageUp: '⇞',
  PageDown: '⇟',
  Home: '↖',
  End: '↘',
}

/** Returns the keys to show beside a command, as the system writes them. Empty if the command has no shortcut. */
export function getShortcutKeyCaps(binding: string | null | undefined): string[] {
  const parsed = parseShortcutBinding(normalizeShortcutBinding(binding) ?? '')
  if (!parsed) return []
  const { key, modifiers } = parsed
  if (isMacPlatform()) {
    const held = MAC_MODIFIERS.filter(([name]) => modifiers.has(name as 'Mod')).map(([, symbol]) => symbol)
    return [...new Set(held), MAC_KEYS[key] ?? key]
  }
  return [...[...modifiers].map(name => (name === 'Mod' ? 'Ctrl' : name)), key === 'Enter' ? '↩' : key]
}
/** Returns the shortcut for a sentence: `Ctrl+Shift+Y`, or `⇧⌘Y` on a Mac. */
export function formatShortcutLabel(binding: string | null | undefined): string | null {
  if (isMacPlatform()) return getShortcutKeyCaps(binding).join('') || null
  return normalizeShortcutBinding(binding)?.replace('Mod', 'Ctrl') ?? null
}
/** Returns the shortcut in the form that `aria-keyshortcuts` needs. Undefined if there is none. */
export function toAriaKeyShortcuts(binding: string | null | undefined): string | undefined {
  const words = { Mod: isMacPlatform() ? 'Meta' : 'Control', Ctrl: 'Control' }
  return normalizeShortcutBinding(binding)?.replace(/\b(Mod|Ctrl)\b/g, name => words[name as 'Mod'])
}

let effectiveBindings: ComputedRef<ShortcutBindings> | undefined
/** Returns the shortcut of each command. Those that the user has chosen replace the default ones. */
export function useShortcutBindings(): ComputedRef<ShortcutBindings> {
  return (effectiveBindings ??= computed(() =>
    resolveEffectiveShortcutBindings(state.settings.keyboardShortcuts, getKeyboardShortcutProfile()),
  ))
}
/**
 * Returns a function that writes a command's keys into a field's placeholder, such as " (Ctrl+Enter to post)". It gives an empty text on
 * a touch screen, which has no such keys, and for a command without a shortcut.
 */
export function useKeyHint(): (commandId: string, purpose?: string) => string {
  const bindings = useShortcutBindings()
  const { hasTouchInput } = useLayoutMode()
  return (commandId, purpose) => {
    const keys = hasTouchInput.value ? null : formatShortcutLabel(bindings.value[commandId])
    return keys ? ` (${purpose ? `${keys} to ${purpose}` : keys})` : ''
  }
}
/** Returns a function that gives the keys of a command, to show them in tooltips and menus. */
export function useShortcutKbds(): (commandId: string | undefined) => string[] {
  const now = useShortcutBindings()
  return commandId => getShortcutKeyCaps(commandId && now.value[commandId])
}

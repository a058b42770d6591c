/*
 * Splits a binding's text into the separate keys to draw, with names for the modifiers elsewhere
 * and symbols on a Mac.
 */
import { getShortcutPlatform, parseShortcutBinding, type ShortcutPlatform } from './binding-text.ts'

const MAC_KEYS: Readonly<Record<string, string>> = {
  Enter: '↩',
  Backspace: '⌫',
  Delete: '⌦',
  Escape: '⎋',
  Tab: '⇥',
  ArrowUp: '↑',
  ArrowDown: '↓',
  ArrowLeft: '←',
  ArrowRight: '→',
  PageUp: '⇞',
  PageDown: '⇟',
  Home: '↖',
  End: '↘',
}

/** The keys of a binding as they are drawn side by side; none when there is no binding. */
export function getShortcutKeyCaps(
  binding: string | null | undefined,
  platform: ShortcutPlatform = getShortcutPlatform(),
): string[] {
  const parsed = parseShortcutBinding(binding ?? '')
  if (!parsed) return []
  const { key, modifiers } = parsed
  if (platform === 'other') {
    const caps = [...modifiers].map(modifier => (modifier === 'Mod' ? 'Ctrl' : modifier))
    return [...caps, key === 'Enter' ? '↩' : key]
  }
  // The order is fixed here, whatever order the binding has. Mod and Meta share one entry, so
  // "Mod+Meta+K" gives ⌘ and K.
  const symbols = [
    modifiers.has('Ctrl') && '⌃',
    modifiers.has('Alt') && '⌥',
    modifiers.has('Shift') && '⇧',
    (modifiers.has('Mod') || modifiers.has('Meta')) && '⌘',
  ].filter(symbol => symbol !== false)
  // Only own entries count, so an inherited property is never taken for a symbol.
  return [...symbols, Object.hasOwn(MAC_KEYS, key) ? MAC_KEYS[key]! : key]
}

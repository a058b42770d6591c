/**
 * Turns a key text into the browser's names for the key and its modifiers. The text is split at
 * plus signs: the last part is the key, and those before it are modifiers in their given order.
 * Both tables are read in lower case.
 */
const MODIFIERS: Record<string, string> = {
  control: 'Control',
  ctrl: 'Control',
  shift: 'Shift',
  alt: 'Alt',
  option: 'Alt',
  meta: 'Meta',
  cmd: 'Meta',
  command: 'Meta',
}
const KEY_ALIASES: Record<string, string> = {
  arrowup: 'ArrowUp',
  up: 'ArrowUp',
  arrowdown: 'ArrowDown',
  down: 'ArrowDown',
  arrowleft: 'ArrowLeft',
  left: 'ArrowLeft',
  arrowright: 'ArrowRight',
  right: 'ArrowRight',
  enter: 'Enter',
  return: 'Enter',
  tab: 'Tab',
  escape: 'Escape',
  esc: 'Escape',
  backspace: 'Backspace',
  delete: 'Delete',
  home: 'Home',
  end: 'End',
  pageup: 'PageUp',
  pagedown: 'PageDown',
  space: ' ',
}

/** Parses a key such as "ctrl+shift+a", and returns the browser's names. */
export function parseKey(text: string): { key: string; modifiers: string[] } {
  if (text.trim() === '+') return { key: '+', modifiers: [] }
  const parts = text
    .split('+')
    .map(part => part.trim())
    .filter(Boolean)
  // Splitting loses a plus sign that is itself the key: "ctrl++" leaves only "ctrl", so it is put
  // back.
  if (parts.length && /\+\s*\+\s*$/.test(text)) parts.push('+')
  const name = parts.pop()
  if (!name) throw new Error(`Invalid key "${text}"`)
  const modifiers = parts.map(part => {
    const modifier = MODIFIERS[part.toLowerCase()]
    if (!modifier) throw new Error(`Unknown modifier "${part}" in "${text}"`)
    return modifier
  })
  // Names without an alias only get a capital first letter, as "f5" becomes "F5"; they aren't
  // checked.
  const long = KEY_ALIASES[name.toLowerCase()] ?? name[0]!.toUpperCase() + name.slice(1)
  // Single characters keep their case.
  return { key: name.length === 1 ? name : long, modifiers }
}

import { ref } from 'vue'
import { getShortcutPlatform, normalizeShortcutKeyName, type ShortcutPlatform } from './binding-text.ts'

/** The characters on each key of the US layout, without and with Shift. Shortcuts are named after these. */
const PUNCTUATION: Readonly<Record<string, readonly [string, string]>> = {
  Backquote: ['`', '~'],
  Minus: ['-', '_'],
  Equal: ['=', '+'],
  BracketLeft: ['[', '{'],
  BracketRight: [']', '}'],
  Backslash: ['\\', '|'],
  Semicolon: [';', ':'],
  Quote: ["'", '"'],
  Comma: [',', '<'],
  Period: ['.', '>'],
  Slash: ['/', '?'],
}
const NO_KEYS = new Set(['Dead', 'Unidentified', 'Process'])

/** Keys that have the same name on all layouts. */
const NAMED_CODE =
  /^(Enter|Escape|Tab|Space|Backspace|Delete|Insert|Home|End|Page(Up|Down)|Arrow(Up|Down|Left|Right)|F\d{1,2})$/

interface KeyboardInterface extends Partial<EventTarget> {
  getLayoutMap?: () => Promise<ReadonlyMap<string, string>>
}
const layoutMap = ref<ReadonlyMap<string, string> | null>(null)
/** Asks the browser which letter each key types. While modifiers are held, some keys report another character. */
export function loadKeyboardLayoutMap(): void {
  const keyboard = (navigator as { keyboard?: KeyboardInterface }).keyboard
  const load = () =>
    keyboard?.getLayoutMap?.().then(
      map => (layoutMap.value = map),
      () => {},
    )
  void load()
  keyboard?.addEventListener?.('layoutchange', () => void load())
}

export type KeyEvent = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'> &
  Partial<Pick<KeyboardEvent, 'getModifierState' | 'keyCode' | 'target'>>

/**
 * Whether "+" was typed with a key of its own, which many layouts have. It counts as Shift and "=", because "+" separates the
 * keys in a shortcut's name.
 */
export const typesPlus = ({ key, code }: KeyEvent) => key === '+' && !/^Digit\d$/.test(code)

const typesWithAltGraph = (event: KeyEvent) =>
  event.key.length === 1 && !!event.getModifierState?.('AltGraph')
/** The last pressed key of those that type further characters: the left Alt key has the name "Alt", AltGr has "AltGraph". */
let lastAltKey = 'AltGraph'
/** Remembers whether Alt or AltGr was pressed last. Call it for each key press. */
export function noteAltKey({ key }: Pick<KeyboardEvent, 'key'>): void {
  if (/^Alt(Graph)?$/.test(key)) lastAltKey = key
}
/**
 * Returns the modifiers that are held for a shortcut. AltGr isn't one: it types characters such as "@" or "{". On Windows, Ctrl with
 * the left Alt key types them, too, and the browser reports both alike. But there, a shortcut is meant.
 */
export function getHeldModifiers(event: KeyEvent): { ctrl: boolean; alt: boolean; meta: boolean } {
  const { altKey, ctrlKey, metaKey: meta } = event
  if (altKey !== ctrlKey || !typesWithAltGraph(event)) return { ctrl: ctrlKey, alt: altKey, meta }
  const isShortcut = lastAltKey === 'Alt'
  return { ctrl: isShortcut, alt: isShortcut, meta }
}
/** Whether the key types a character, such as "a" or "@". For some characters, AltGr is held, or Option on a Mac. */
export function typesCharacter(event: KeyEvent, platform = getShortcutPlatform()): boolean {
  const { ctrl, alt, meta } = getHeldModifiers(event)
  return event.key.length === 1 && !ctrl && !meta && (!alt || platform === 'mac')
}
export function typedSymbol(event: KeyEvent, platform: ShortcutPlatform): string | null {
  const { key, code } = event
  const isShiftedByAlt = getHeldModifiers(event).alt && (platform === 'mac' || typesWithAltGraph(event))
  if (code === 'Backquote' || isShiftedByAlt) return null
  return /^[!-~]$/.test(key) && !/[a-z0-9]/i.test(key) ? key : null
}
/**
 * The Latin letter of a key while the keyboard types another script. The browser knows it, also for keys that type a symbol there:
 * W types "'" in Hebrew.
 */
function latinLetter(event: KeyEvent): string | null {
  const letter = String.fromCharCode(event.keyCode ?? 0)
  return /[A-Z]/.test(letter) && !event.getModifierState?.('AltGraph') ? letter : null
}
/**
 * Returns the name of the pressed key. It is the same on all layouts and in all scripts, so every shortcut is compared with it, and
 * never with `event.key`.
 */
export function getEventShortcutKey(event: KeyEvent, platform = getShortcutPlatform()): string | null {
  const { code, shiftKey } = event
  if (code === 'Backquote') return '`'
  const name = normalizeShortcutKeyName(event.key)
  if (name && !NO_KEYS.has(name) && /^([A-Z0-9]|[A-Z][a-zA-Z0-9]+)$/.test(name)) return name
  const isAltGraph = typesWithAltGraph(event) && !getHeldModifiers(event).alt
  if (/^Digit\d$/.test(code) && !isAltGraph) return code.slice(5)
  if (typesPlus(event)) return '='
  if (isAltGraph) return name
  const letter = latinLetter(event)
  const symbol = letter ? null : typedSymbol(event, platform)
  const punctuation = PUNCTUATION[code]
  if (symbol) return shiftKey && punctuation?.[1] === symbol ? punctuation[0] : symbol
  if (NAMED_CODE.test(code)) return code
  const mapped = normalizeShortcutKeyName(layoutMap.value?.get(code) ?? '')
  if (mapped && (letter ? /^[A-Z]$/ : /^[!-~]$/).test(mapped)) return mapped
  if (letter) return letter
  if (/^Key[A-Z]$/.test(code)) return code.slice(3)
  return punctuation?.[0] ?? name
}
/** Returns the digit that was typed, for choosing from a numbered list. Shift may be held, because French keyboards need it. */
export function getNumberOfKey(event: KeyEvent): number | null {
  const { ctrl, alt, meta } = getHeldModifiers(event)
  if (ctrl || alt || meta || !/^\p{Nd}$/u.test(event.key)) return null
  return Number(getEventShortcutKey(event))
}

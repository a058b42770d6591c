export type ShortcutPlatform = 'mac' | 'other'

export function getShortcutPlatform(): ShortcutPlatform {
  const agent = typeof navigator === 'undefined' ? '' : navigator.userAgent
  return /mac|iphone|ipad|ipod/i.test(agent) ? 'mac' : 'other'
}
export const isMacPlatform = (): boolean => getShortcutPlatform() === 'mac'

const MODIFIERS = ['Mod', 'Ctrl', 'Alt', 'Shift', 'Meta'] as const
type Modifier = (typeof MODIFIERS)[number]

/** A shortcut: a key and the modifiers that are held with it. "Mod" is Command on a Mac and Ctrl elsewhere. */
export interface ParsedShortcutBinding {
  key: string
  modifiers: ReadonlySet<Modifier>
}

const MODIFIER_WORDS: Readonly<Record<string, Modifier>> = {
  mod: 'Mod',
  cmd: 'Mod',
  command: 'Mod',
  ctrl: 'Ctrl',
  control: 'Ctrl',
  alt: 'Alt',
  option: 'Alt',
  shift: 'Shift',
  meta: 'Meta',
}
const KEY_ALIASES: Readonly<Record<string, string>> = {
  esc: 'Escape',
  escape: 'Escape',
  return: 'Enter',
  enter: 'Enter',
  tab: 'Tab',
  comma: ',',
  period: '.',
  dot: '.',
  left: 'ArrowLeft',
  arrowleft: 'ArrowLeft',
  right: 'ArrowRight',
  arrowright: 'ArrowRight',
  up: 'ArrowUp',
  arrowup: 'ArrowUp',
  down: 'ArrowDown',
  arrowdown: 'ArrowDown',
  space: 'Space',
}

// On a Mac, Option types other characters. These are the keys, what each types with Option, and with Option and Shift. A space
// means that the key types nothing by itself.
const OPTION_KEYS = "ABCDEFGHIJKLMNOPQRSTUVWXYZ1234567890-=[]\\;',./"
const OPTION_PLAIN = 'å∫ç∂ ƒ©˙ ∆˚¬µ øπœ®ß† √∑≈¥Ω¡™£¢∞§¶•ªº–≠“‘«…æ≤≥÷'
const OPTION_SHIFTED = 'ÅıÇÎ´Ï˝ÓˆÔ\uf8ffÒÂ˜Ø∏Œ‰Íˇ¨◊„˛Á¸⁄€‹›ﬁﬂ‡°·‚—±”’»ÚÆ¯˘¿'
const optionCharacters = new Map(
  [...OPTION_KEYS].flatMap((key, index) =>
    [
      { character: OPTION_PLAIN[index]!, shifted: false },
      { character: OPTION_SHIFTED[index]!, shifted: true },
    ]
      .filter(({ character }) => character !== ' ')
      .map(({ character, shifted }) => [character, { key, shifted }] as const),
  ),
)

/** Whether this is the name that some systems give to Shift+Tab. */
function isIsoLeftTab(name: string): boolean {
  return /^(iso_?left_?tab|back_?tab)$/i.test(name.replace(/[\s-]/g, '_'))
}
export function isIsoLeftTabEvent({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>): boolean {
  return isIsoLeftTab(key) || isIsoLeftTab(code)
}

/** Returns the usual name of a key, whether it comes from the user, a file or a key event. */
export function normalizeShortcutKeyName(name: string): string | null {
  if (!name) return null
  const word = name.toLowerCase()
  if (isIsoLeftTab(name)) return 'Tab'
  if (Object.hasOwn(KEY_ALIASES, word)) return KEY_ALIASES[word]!
  if (name === ' ') return 'Space'
  return /^([a-z0-9]|f\d{1,2})$/i.test(name) ? name.toUpperCase() : name
}

/** Returns the usual name of a modifier or key. Null if the text is empty. */
function normalizeShortcutToken(token: string): string | null {
  const name = token.trim()
  const word = name.toLowerCase()
  return Object.hasOwn(MODIFIER_WORDS, word) ? MODIFIER_WORDS[word]! : normalizeShortcutKeyName(name)
}
export function parseShortcutBinding(text: string): ParsedShortcutBinding | null {
  const modifiers = new Set<Modifier>()
  let key: string | null = null
  for (const token of text.split('+').map(normalizeShortcutToken)) {
    if (!token) continue
    const modifier = MODIFIERS.find(name => name === token)
    if (modifier ? modifiers.has(modifier) : key !== null) return null
    if (modifier) modifiers.add(modifier)
    else key = token
  }
  return key === null ? null : { key, modifiers }
}
export function formatShortcutBinding({ key, modifiers }: ParsedShortcutBinding): string {
  return [...MODIFIERS.filter(modifier => modifiers.has(modifier)), key].join('+')
}

/** Returns a shortcut in the form in which it is stored. Null if it is invalid. */
export function normalizeShortcutBinding(text: string | null | undefined): string | null {
  const parsed = text ? parseShortcutBinding(text) : null
  if (!parsed) return null
  const typed = parsed.modifiers.has('Alt') ? optionCharacters.get(parsed.key) : undefined
  const key = typed && typed.shifted === parsed.modifiers.has('Shift') ? typed.key : parsed.key
  return formatShortcutBinding({ ...parsed, key })
}

/** Returns a text for comparing shortcuts. If two texts are equal, both shortcuts use the same keys on this platform. */
export function normalizeShortcutBindingForPlatform(
  text: string | null | undefined,
  platform: ShortcutPlatform = getShortcutPlatform(),
): string | null {
  const parsed = parseShortcutBinding(normalizeShortcutBinding(text) ?? '')
  if (!parsed) return null
  const modifiers = new Set(parsed.modifiers)
  if (modifiers.delete(platform === 'mac' ? 'Meta' : 'Ctrl')) modifiers.add('Mod')
  return formatShortcutBinding({ ...parsed, modifiers })
}

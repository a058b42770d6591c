/**
 * Collects the colours of a theme from CSS variables and checks such a snapshot before it is used.
 * `collectTheme` builds a plain object from the lists below, and `validateThemeSnapshot` accepts
 * an object only if its keys match the same lists and its colours are plain. The result is a
 * frozen copy, so later changes to the input don't reach it. Since both functions share the lists,
 * a new shade, palette or token is collected and required at once.
 */
const SHADES = ['50', '100', '200', '300', '400', '500', '600', '700', '800', '900', '950'] as const
const PALETTES = ['secondary', 'success', 'info', 'warning', 'error'] as const
const TOKENS = [
  '--ui-primary',
  '--ui-secondary',
  '--ui-success',
  '--ui-info',
  '--ui-warning',
  '--ui-error',
  '--ui-text-dimmed',
  '--ui-text-muted',
  '--ui-text-toned',
  '--ui-text',
  '--ui-text-highlighted',
  '--ui-text-inverted',
  '--ui-bg',
  '--ui-bg-muted',
  '--ui-bg-elevated',
  '--ui-bg-accented',
  '--ui-bg-inverted',
  '--ui-border',
  '--ui-border-muted',
  '--ui-border-accented',
  '--ui-border-inverted',
  '--app-text-recessive',
  '--app-merged',
  '--app-task-in-progress',
  '--app-stuck-shadow',
  '--app-overlay-hover',
  '--app-overlay-active',
  '--app-primary-fill',
  '--app-on-primary-fill',
  '--app-focus-glow',
  '--app-scrim',
  '--app-chrome-solid',
  '--app-chrome-bg',
  '--app-pane-bg',
  '--app-menu-bg',
  '--app-menu-ring',
  '--app-menu-separator',
  '--app-overview-ground',
  '--app-raised-bg',
  '--app-pane-tabs-bg',
  '--app-divider',
] as const

type Colors<Name extends string> = Readonly<Record<Name, string>>
type Shades = Colors<(typeof SHADES)[number]>

export interface ExtensionThemeSnapshot {
  readonly version: 1
  readonly scheme: 'light' | 'dark'
  readonly primary: Shades
  readonly neutral: Shades
  readonly palettes: Readonly<Record<(typeof PALETTES)[number], Shades>>
  readonly tokens: Colors<(typeof TOKENS)[number]>
}

const MAX_COLOR = 256
/**
 * Has no quotes, colons, semicolons or backslashes, so a text can't end its declaration, contain a
 * URL scheme or hide a word behind a CSS escape.
 */
const COLOR_LETTERS = /^[\w#%.,/()+\- ]+$/
/**
 * Removed before the words are checked, because the letters of `#ffcc00` would otherwise count as
 * an unknown word.
 */
const HEX = /#[0-9a-f]{3,8}\b/gi
/**
 * Also matches letters right after a digit or dash, so units are checked too: `50deg` gives `deg`,
 * which is listed, and `var(--secret)` gives `var` and `secret`, which are not.
 */
const WORD = /[a-z][a-z0-9-]*/gi
/**
 * Of the named colours only `black`, `white` and `transparent` are listed, so `red` is refused
 * while `#f00` can pass.
 */
const COLOR_WORDS = new Set(
  (
    'rgb rgba hsl hsla hwb lab lch oklab oklch color color-mix in shorter longer increasing decreasing hue srgb ' +
    'srgb-linear display-p3 a98-rgb prophoto-rgb rec2020 xyz xyz-d50 xyz-d65 deg rad grad turn none transparent black white'
  ).split(' '),
)

/** Copies the record without inherited or computed properties. Null if its keys differ from `keys`. */
function readPlainRecord<Key extends string>(
  value: unknown,
  keys: readonly Key[],
): Record<Key, unknown> | null {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return null
  const parent: unknown = Object.getPrototypeOf(value)
  // Lets through object literals and objects without a prototype, but no class instances.
  if (parent !== null && parent !== Object.prototype) return null
  const own = Reflect.ownKeys(value)
  // `Reflect.ownKeys` also lists symbols and hidden keys, so an equal count with every wanted key
  // present rules out extras. This needs `keys` to be free of duplicates.
  if (own.length !== keys.length || !keys.every(key => own.includes(key))) return null
  const copy = Object.create(null) as Record<Key, unknown>
  for (const key of keys) {
    // Reads the descriptor instead of the property, so a getter is refused without being run.
    const field = Object.getOwnPropertyDescriptor(value, key)!
    if (!field.enumerable || !('value' in field)) return null
    copy[key] = field.value
  }
  return copy
}

/** Checks the colours for an extension. Any CSS value other than a plain colour could load a file or reveal settings to it. */
export function validateThemeSnapshot(
  value: unknown,
  isColor: ((text: string) => boolean) | undefined,
): ExtensionThemeSnapshot | null {
  // Without a colour check the texts can't be verified, so the whole snapshot is refused.
  if (typeof isColor !== 'function') return null
  const isPlainColor = (text: unknown): text is string =>
    typeof text === 'string' &&
    text !== '' &&
    text.length <= MAX_COLOR &&
    text === text.trim() &&
    COLOR_LETTERS.test(text) &&
    (text.replace(HEX, '').match(WORD) ?? []).every(word => COLOR_WORDS.has(word.toLowerCase())) &&
    isColor(text)
  function colors<Name extends string>(record: unknown, names: readonly Name[]): Colors<Name> {
    const found = readPlainRecord(record, names)
    // Throws instead of returning null, so that one bad colour in any group ends the whole
    // validation in the `catch` below.
    if (!found || !Object.values(found).every(isPlainColor)) throw new Error('No colours')
    return Object.freeze(found as Record<Name, string>)
  }
  try {
    const own = readPlainRecord(value, ['version', 'scheme', 'primary', 'neutral', 'palettes', 'tokens'])
    // If `own` is null, `palettes` becomes null as well, and the next line refuses both.
    const palettes = readPlainRecord(own?.palettes, PALETTES)
    if (own?.version !== 1 || (own.scheme !== 'light' && own.scheme !== 'dark') || !palettes) return null
    const shades = Object.entries(palettes).map(([name, found]) => [name, colors(found, SHADES)])
    return Object.freeze({
      version: 1,
      scheme: own.scheme,
      primary: colors(own.primary, SHADES),
      neutral: colors(own.neutral, SHADES),
      palettes: Object.freeze(Object.fromEntries(shades)) as ExtensionThemeSnapshot['palettes'],
      tokens: colors(own.tokens, TOKENS),
    })
  } catch {
    return null
  }
}

/** Collects the colours that extensions may use. `read` returns the value of a CSS variable. */
export function collectTheme(scheme: 'light' | 'dark', read: (variable: string) => string): unknown {
  // Reads one variable per shade, such as `--ui-color-success-500`.
  const shadesOf = (color: string) =>
    Object.fromEntries(SHADES.map(shade => [shade, read(`--ui-color-${color}-${shade}`)]))
  return {
    version: 1,
    scheme,
    primary: shadesOf('primary'),
    neutral: shadesOf('neutral'),
    palettes: Object.fromEntries(PALETTES.map(color => [color, shadesOf(color)])),
    tokens: Object.fromEntries(TOKENS.map(token => [token, read(token)])),
  }
}

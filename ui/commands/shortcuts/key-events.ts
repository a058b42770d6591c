import {
  formatShortcutBinding,
  getShortcutPlatform,
  isIsoLeftTabEvent,
  normalizeShortcutBindingForPlatform,
  parseShortcutBinding,
  type ShortcutPlatform,
} from '@/settings/shortcuts/binding-text.ts'
import {
  getEventShortcutKey,
  getHeldModifiers,
  type KeyEvent,
  typedSymbol,
  typesPlus,
} from '@/settings/shortcuts/event-key.ts'
import {
  getDefaultShortcutBinding,
  isShortcutFeatureEnabled,
  type ShortcutCommand,
  type ShortcutCommandId,
  type ShortcutBindings,
  shortcutCommands,
  type ShortcutFeatureGating,
} from '@/settings/shortcuts/shortcut-commands.ts'
import { getKeyboardShortcutProfile } from '@/settings/shortcuts/shortcut-environment.ts'
import { areShortcutScopesRelated, shortcutScopes } from '@/settings/shortcuts/shortcut-scopes.ts'

const MODIFIER_KEYS: ReadonlySet<string> = new Set(['Alt', 'AltGraph', 'Control', 'Meta', 'Shift'])

const TEXT = '[contenteditable=true], textarea:not(.xterm-helper-textarea)'
/**
 * Whether Option was pressed to type a character. On a Mac, it types characters such as "~", for which other systems use AltGr.
 */
const typesWithOption = ({ altKey, ctrlKey, metaKey, key, target }: KeyEvent, platform: ShortcutPlatform) =>
  platform === 'mac' &&
  altKey &&
  !ctrlKey &&
  !metaKey &&
  (key.length === 1 || key === 'Dead') &&
  !!(target as Partial<Element> | null | undefined)?.closest?.(TEXT)
const holdsShift = (event: KeyEvent) => event.shiftKey || typesPlus(event) || isIsoLeftTabEvent(event)

/** Caches parsed shortcuts, because each key press is compared with all of them. */
const parsedBindings = new Map<string, ReturnType<typeof parseShortcutBinding>>()
function parseOnce(binding: string): ReturnType<typeof parseShortcutBinding> {
  const known = parsedBindings.get(binding)
  if (known !== undefined) return known
  const parsed = parseShortcutBinding(binding)
  parsedBindings.set(binding, parsed)
  return parsed
}
export function keyEventMatchesBinding(
  event: KeyEvent,
  binding: string,
  platform = getShortcutPlatform(),
): boolean {
  const parsed = parseOnce(binding)
  if (!parsed || typesWithOption(event, platform)) return false
  const { key, modifiers } = parsed
  const isMac = platform === 'mac'
  const ctrl = modifiers.has('Ctrl') || (!isMac && modifiers.has('Mod'))
  const meta = modifiers.has('Meta') || (isMac && modifiers.has('Mod'))
  const held = getHeldModifiers(event)
  if (held.ctrl !== ctrl || held.meta !== meta || held.alt !== modifiers.has('Alt')) return false
  const shift = modifiers.has('Shift')
  return (
    (getEventShortcutKey(event, platform) === key && holdsShift(event) === shift) ||
    (!shift && typedSymbol(event, platform) === key)
  )
}

/**
 * Finds all commands in these scopes that have the pressed key as their shortcut. Those of the innermost scope come first. Within a
 * scope, shortcuts that the person has chosen come first, because a new version may use the same keys by default.
 */
export function findShortcutActionsForEvent(
  event: KeyEvent,
  bindings: ShortcutBindings,
  scopes: readonly string[],
  gating?: ShortcutFeatureGating,
): ShortcutCommandId[] {
  const platform = getShortcutPlatform()
  const isDefault = ({ id }: ShortcutCommand) =>
    Number(bindings[id] === getDefaultShortcutBinding(id, getKeyboardShortcutProfile(), platform))
  return shortcutCommands
    .filter(({ id, scope }) => {
      const binding = bindings[id]
      return (
        binding &&
        scopes.includes(scope) &&
        (!gating || isShortcutFeatureEnabled(id, gating)) &&
        keyEventMatchesBinding(event, binding, platform)
      )
    })
    .toSorted(
      (a, b) =>
        scopes.indexOf(a.scope) - scopes.indexOf(b.scope) ||
        isDefault(a) - isDefault(b) ||
        (a.id < b.id ? -1 : 1),
    )
    .map(({ id }) => id)
}

export function bindingFromKeyEvent(event: KeyboardEvent): string | null {
  const platform = getShortcutPlatform()
  const key = getEventShortcutKey(event, platform)
  if (event.repeat || MODIFIER_KEYS.has(event.key) || !key) return null
  const isMac = platform === 'mac'
  const isSymbol = key === typedSymbol(event, platform)
  const { ctrl, alt, meta } = getHeldModifiers(event)
  const held = [
    (isMac ? meta : ctrl) && 'Mod',
    isMac && ctrl && 'Ctrl',
    alt && 'Alt',
    holdsShift(event) && !isSymbol && 'Shift',
    !isMac && meta && 'Meta',
  ] as const
  return formatShortcutBinding({ key, modifiers: new Set(held.filter(name => name !== false)) })
}

export type ShortcutCapture = { type: 'cancel' } | { type: 'record'; binding: string }
/** Decides what a key press means while a shortcut is being recorded. Null for a key that can't be a shortcut on its own. */
export function captureShortcutKeyEvent(event: KeyboardEvent, commandId?: string): ShortcutCapture | null {
  const isPlain = !event.ctrlKey && !event.metaKey && !event.altKey && !event.shiftKey
  if (event.key === 'Escape' && isPlain) return { type: 'cancel' }
  const binding = bindingFromKeyEvent(event)
  if (!binding) return null
  const command = shortcutCommands.find(({ id }) => id === commandId)
  const isBare = !binding.includes('+')
  const takesBare =
    !command ||
    /^F\d{1,2}$/.test(binding) ||
    'bareKeys' in shortcutScopes[command.scope] ||
    (binding.length > 1 && binding !== 'Space' && isBareDefault(command.id))
  return isBare && !takesBare ? null : { type: 'record', binding }
}
function isBareDefault(id: string): boolean {
  const binding = getDefaultShortcutBinding(id)
  return !!binding && !binding.includes('+')
}

/** Whether the shortcut is a key that shells use, such as Ctrl+W. */
export function isShellCtrlBinding(
  binding: string | null | undefined,
  platform = getShortcutPlatform(),
): boolean {
  const { key, modifiers } =
    parseShortcutBinding(normalizeShortcutBindingForPlatform(binding ?? '', platform) ?? '') ?? {}
  const only = platform === 'mac' ? 'Ctrl' : 'Mod'
  return !!key && modifiers!.size === 1 && modifiers!.has(only) && /^([A-Z[\\\]]|Space)$/.test(key)
}
/** Decides who gets such a key in a terminal: its program or this command. Null if the command doesn't work in terminals. */
export function ownerOfShellCtrlKey(
  id: string,
  binding: string,
  platform = getShortcutPlatform(),
): 'shell' | 'app' | null {
  const command = shortcutCommands.find(known => known.id === id)
  const isTerminals = command?.scope === 'terminalPane'
  if (!command || !isShellCtrlBinding(binding, platform)) return null
  if (!isTerminals && !areShortcutScopesRelated(command.scope, 'terminalPane')) return null
  return isTerminals || command.terminal === 'app' ? 'app' : 'shell'
}
/** Whether a terminal's program gets the key instead of this command. */
export const conflictsWithShellCtrlKeys = (
  id: string,
  binding: string,
  platform = getShortcutPlatform(),
): boolean => ownerOfShellCtrlKey(id, binding, platform) === 'shell'

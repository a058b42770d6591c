import { isPlainRecord } from '@shared/value-coercers.ts'
import { getShortcutPlatform, normalizeShortcutBinding, type ShortcutPlatform } from './binding-text.ts'
import {
  commandTable,
  type ShortcutFacts,
  type ShortcutFeature,
  type ShortcutGroup,
} from './command-table.ts'
import type { ShortcutScopeName } from './shortcut-scopes.ts'

export type { ShortcutFeature, ShortcutGroup }
export type ShortcutProfile = 'desktop' | 'web'
export type ShortcutCommandId = (typeof commandTable)[number]['commands'][number]['id']
/** A command that can have a shortcut. If its default is empty, it has none until the user sets one. */
export interface ShortcutCommand extends ShortcutFacts {
  id: ShortcutCommandId
  group: ShortcutGroup
  scope: ShortcutScopeName
  defaultBinding: string
}
export const shortcutCommands: readonly ShortcutCommand[] = commandTable.flatMap(({ commands, ...place }) =>
  commands.map(command => ({ defaultBinding: '', ...place, ...command })),
)

const shortcutCommandIds: readonly string[] = shortcutCommands.map(({ id }) => id)
const commandsById: ReadonlyMap<string, ShortcutCommand> = new Map(
  shortcutCommands.map(command => [command.id, command]),
)
export function getShortcutScope(id: string): ShortcutScopeName | null {
  return commandsById.get(id)?.scope ?? null
}

export function isLocallyHandledShortcut(id: string): boolean {
  return commandsById.get(id)?.heardLocally ?? false
}
/** Whether a terminal's program gets the shortcut, whichever keys that has. */
export function isLeftToPrograms(id: string): boolean {
  return commandsById.get(id)?.terminal === 'program'
}
/** Whether Orvo gets the shortcut in terminals, too. */
export function isKeptFromPrograms(id: string): boolean {
  return commandsById.get(id)?.terminal === 'app'
}
export function isLeftToFullScreen(id: string): boolean {
  return commandsById.get(id)?.leftToFullScreen ?? false
}

export const goToSpaceShortcutIds = ([1, 2, 3, 4, 5, 6, 7, 8] as const).map(n => `goToSpace${n}` as const)
/**
 * Returns the command that shows the tabs of a project. There are only commands for the first projects in the list, and for the
 * last.
 */
export function getGoToSpaceShortcutId(id: string | null, ids: readonly string[]): string | null {
  if (id === null) return 'goToAllSpace'
  const at = ids.indexOf(id)
  return goToSpaceShortcutIds[at] ?? (at >= 0 && at === ids.length - 1 ? 'goToLastSpace' : null)
}

export function isFocusPulseShortcut(id: string): boolean {
  return commandsById.get(id)?.leadsToPane ?? false
}
export function worksInFields(id: string): boolean {
  return commandsById.get(id)?.worksInFields ?? false
}
export function leavesEditor(id: string): boolean {
  return commandsById.get(id)?.leavesEditor ?? false
}

export type ShortcutBindings = Record<string, string | null>

/** Returns the default shortcut of a command. Undefined if the command is unknown. */
export function getDefaultShortcutBinding(
  id: string,
  profile: ShortcutProfile = 'desktop',
  platform: ShortcutPlatform = getShortcutPlatform(),
): string | undefined {
  const { defaultBinding, macDefaultBinding, webDefaultBinding } = commandsById.get(id) ?? {}
  const own = profile === 'web' ? webDefaultBinding : platform === 'mac' ? macDefaultBinding : undefined
  return own ?? defaultBinding
}
export function getDefaultShortcutBindings(
  profile: ShortcutProfile = 'desktop',
  platform: ShortcutPlatform = getShortcutPlatform(),
): Record<string, string> {
  const bindings = shortcutCommandIds.map(id => [id, getDefaultShortcutBinding(id, profile, platform)!])
  return Object.fromEntries(bindings)
}

/** Returns the shortcuts that the user has changed. Null means that a command has none. Unknown commands are dropped. */
export function normalizeShortcutOverrides(raw: unknown): ShortcutBindings {
  const source = isPlainRecord(raw) ? raw : {}
  const entries = shortcutCommands.flatMap(({ id }) => {
    if (!Object.hasOwn(source, id) || source[id] === undefined) return []
    const value = source[id]
    return [[id, typeof value === 'string' ? normalizeShortcutBinding(value) : null] as const]
  })
  return Object.fromEntries(entries)
}
export function resolveEffectiveShortcutBindings(
  overrides: unknown,
  profile: ShortcutProfile = 'desktop',
  platform: ShortcutPlatform = getShortcutPlatform(),
): ShortcutBindings {
  return { ...getDefaultShortcutBindings(profile, platform), ...normalizeShortcutOverrides(overrides) }
}

export type ShortcutFeatureGating = Record<ShortcutFeature, boolean>
export function isShortcutFeatureEnabled(id: string, gating: Partial<ShortcutFeatureGating>): boolean {
  const feature = commandsById.get(id)?.feature
  return !feature || gating[feature] === true
}
/** Shortcuts that also work while another program has the focus, if the operating system supports that. */
export const globalShortcutCommandIds: readonly string[] = ['captureAnnotatedScreenshot']
export const isGlobalShortcutCommand = (id: string): boolean => globalShortcutCommandIds.includes(id)

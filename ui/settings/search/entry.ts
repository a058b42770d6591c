import { mayDeviceChange } from '@shared/remote-control/setting-rights.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { supportsInterfaceZoom } from '../interface-zoom.ts'
import { isOffered } from '../offered.ts'
import {
  cloneSettingValue,
  normalizeSettings,
  type SettingsKey,
  settingValuesEqual,
} from '../schema-engine.ts'
import { settingsSchema } from '../settings-schema.ts'
import { normalizeShortcutBindingForPlatform } from '../shortcuts/binding-text.ts'
import {
  getDefaultShortcutBindings,
  type ShortcutCommand,
  type ShortcutFeatureGating,
} from '../shortcuts/shortcut-commands.ts'
import { getKeyboardShortcutProfile, getShortcutFeatureGates } from '../shortcuts/shortcut-environment.ts'
import type { TaskSettingsSubtab } from '../tasks/fields.ts'
import { getDesktopWindowBridge } from '../window-controls.ts'

/** A row of a settings page. It is used to search for the row, to link to it, and to mark it if its value was changed. */
export interface SettingsSearchEntry {
  /** Identifies the row in links, and on the page as `data-settings-field`. */
  id: string
  tab: string
  /** The part of the "Tasks" page that contains the row. */
  subTab?: TaskSettingsSubtab
  section: string | null
  label: string
  description?: string
  keywords?: readonly string[]
  /** The settings that the row edits. Empty if the row only leads elsewhere. */
  keys?: readonly SettingsKey[]
  options?: readonly { value: string; label: string }[]
  unit?: string
  /** If the row sets the shortcut of a command, that command. */
  command?: ShortcutCommand
  /** Set for a row that edits a whole list. It has no mark for changed values, and no button to reset them. */
  markerless?: true
  summary?: (settings: AppSettings) => string
  /** Returns the part of the settings that the row edits, if that isn't all of `keys`. */
  read?: (settings: AppSettings) => unknown
  reset?: (settings: AppSettings, defaults: AppSettings) => Partial<AppSettings>
}
/** Whether the row is shown on a page in this application. */
export function isOfferedSettingsEntry({ command, tab }: SettingsSearchEntry): boolean {
  return isOffered('page', tab) && (!command || isOffered('command', command.id))
}
export type SettingTracker = Required<Pick<SettingsSearchEntry, 'keys' | 'read' | 'reset'>>

export interface SettingsSearchContext {
  settings: AppSettings
  isRemoteControlClient: boolean
  interfaceZoomSupported: boolean
  desktopWindowSupported: boolean
  shortcutGating: ShortcutFeatureGating
}
export function createSettingsSearchContext(settings: AppSettings): SettingsSearchContext {
  return {
    settings,
    isRemoteControlClient: isRemoteControlClient(),
    interfaceZoomSupported: supportsInterfaceZoom(),
    desktopWindowSupported: getDesktopWindowBridge() !== null,
    shortcutGating: getShortcutFeatureGates(settings),
  }
}

export function makeSettingsFieldId(tab: string, name: string, prefix = ''): string {
  return `${tab}.${prefix}${name.replace(/[A-Z]/g, letter => `-${letter.toLowerCase()}`)}`
}

/** Tracks changes for a row that only edits one property of a setting. */
export function settingMemberTracker(key: SettingsKey, member: string): SettingTracker {
  const read = (settings: AppSettings) => (settings[key] as unknown as Record<string, unknown>)[member]
  return {
    keys: [key],
    read,
    reset: (settings, defaults) => ({
      [key]: { ...(settings[key] as object), [member]: cloneSettingValue(read(defaults)) },
    }),
  }
}
/** The default shortcut of each command. Cached, because every row for a shortcut needs them. */
let defaultKeys: ReadonlyMap<string, string | null> | undefined
function getDefaultKey(id: string): string | null {
  defaultKeys ??= new Map(
    Object.entries(getDefaultShortcutBindings(getKeyboardShortcutProfile())).map(
      ([commandId, binding]) => [commandId, normalizeShortcutBindingForPlatform(binding)] as const,
    ),
  )
  return defaultKeys.get(id) ?? null
}
/** Tracks changes for a row that edits a command's shortcut. Shortcuts are only stored if they differ from the default. */
export function shortcutTracker(id: string): SettingTracker {
  return {
    keys: ['keyboardShortcuts'],
    read: ({ keyboardShortcuts }) =>
      Object.hasOwn(keyboardShortcuts, id)
        ? normalizeShortcutBindingForPlatform(keyboardShortcuts[id])
        : getDefaultKey(id),
    reset({ keyboardShortcuts }) {
      const { [id]: _own, ...others } = keyboardShortcuts
      return { keyboardShortcuts: others }
    },
  }
}

const createDefaultSettings = () => normalizeSettings(settingsSchema, {})
let settingsDefaultsCache: AppSettings | undefined
export function getSettingsDefaults(): AppSettings {
  return (settingsDefaultsCache ??= createDefaultSettings())
}

export function readSettingsEntry({ keys = [], read }: SettingsSearchEntry, settings: AppSettings): unknown {
  return read ? read(settings) : keys.map(key => settings[key])
}
export function isSettingsEntryModified(entry: SettingsSearchEntry, settings: AppSettings): boolean {
  if (!entry.keys?.length) return false
  return !settingValuesEqual(
    readSettingsEntry(entry, settings),
    readSettingsEntry(entry, getSettingsDefaults()),
  )
}
function settingsEntryResetPatch(
  { keys = [], reset }: SettingsSearchEntry,
  settings: AppSettings,
): Partial<AppSettings> {
  const fresh = createDefaultSettings()
  return reset ? reset(settings, fresh) : Object.fromEntries(keys.map(key => [key, fresh[key]]))
}
/** Whether this device may change the settings in the row. On a paired device, some need a permission or can't be changed. */
export function isSettingsEntryWritable(
  { keys = [] }: SettingsSearchEntry,
  { remoteControlPermissions }: AppSettings,
  isRemote: boolean,
): boolean {
  return !isRemote || keys.every(key => mayDeviceChange(key, remoteControlPermissions))
}
export function listResettableSettingsEntries(
  entries: readonly SettingsSearchEntry[],
  settings: AppSettings,
  isRemote: boolean,
): SettingsSearchEntry[] {
  return entries.filter(
    entry => isSettingsEntryWritable(entry, settings, isRemote) && isSettingsEntryModified(entry, settings),
  )
}
/**
 * Resets several rows, and returns all changes together. They are reset one after another, because some rows edit the same
 * setting.
 */
export function resetSettingsEntries(
  entries: readonly SettingsSearchEntry[],
  settings: AppSettings,
): Partial<AppSettings> {
  return entries.reduce<Partial<AppSettings>>(
    (patch, entry) => ({ ...patch, ...settingsEntryResetPatch(entry, { ...settings, ...patch }) }),
    {},
  )
}

const IDENTIFIER = /^[a-z][a-z\d]*(-[a-z\d]+|[A-Z][a-z\d]*)*$/

export function identifierText(name: string): string {
  const words = name.replaceAll('-', ' ').replace(/[A-Z]/g, letter => ` ${letter.toLowerCase()}`)
  return (words[0]!.toUpperCase() + words.slice(1)).replace(/^Ai\b/, 'AI')
}
function valueText(value: unknown, unit: string | undefined): string {
  if (value === undefined || value === null || value === '') return 'None'
  if (typeof value === 'boolean') return value ? 'On' : 'Off'
  if (typeof value === 'number') return unit ? `${value} ${unit}` : String(value)
  if (typeof value !== 'string') return 'Customized'
  return IDENTIFIER.test(value) ? identifierText(value) : value
}
export function settingsEntryValueText(entry: SettingsSearchEntry, settings: AppSettings): string {
  const { keys = [], options, read, summary, unit } = entry
  if (summary) return summary(settings)
  if (!keys.length) return ''
  if (read || keys.length > 1) return 'Customized'
  const value = settings[keys[0]!]
  return options?.find(option => option.value === value)?.label ?? valueText(value, unit)
}

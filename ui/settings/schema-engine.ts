import type { AppSettings } from '@shared/settings/app-settings.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'

export type SettingsSection =
  | 'updates'
  | 'general'
  | 'appearance'
  | 'terminal'
  | 'threads'
  | 'default-models'
  | 'ai'
  | 'ai-usage'
  | 'agents'
  | 'runtimes'
  | 'skills-mcp'
  | 'git'
  | 'integrations'
  | 'notifications'
  | 'inbox'
  | 'tasks'
  | 'templates'
  | 'shortcuts'
  | 'browser'
  | 'disk-space'
  | 'remote-control'
  | 'global-variables'
  | 'labs'
export type SettingsEffect =
  | 'apply-primary-color'
  | 'apply-neutral-tone'
  | 'apply-color-scheme'
  | 'apply-interface-zoom'
  | 'apply-window-vibrancy'
export interface SettingsNormalizeContext {
  /** Ids of existing projects, if known. */
  validProjectIds?: readonly string[]
}

/** Whether a setting can be exported. "machine": only valid on this computer. "secret": may contain credentials. */
export type SettingsPortability = 'portable' | 'machine' | 'secret'

export interface SettingsSchemaEntry<T> {
  default: T
  section: SettingsSection
  /** Converts any value into a valid one. `fallback` is a copy of the setting's default. */
  normalize?: (raw: unknown, fallback: T, context: SettingsNormalizeContext) => T
  /** Converts the value before it is sent to the backend. */
  submit?: (value: T) => T
  clone?: (value: T) => T
  portability?: SettingsPortability
  /** `exportValue` removes secrets when settings are exported. `importValue` restores those of `current` after an import. */
  exportValue?: (value: T) => T
  importValue?: (imported: T, current: T) => T
  /** False if a paired device may not change the setting. */
  remoteWritable?: false
  onChange?: SettingsEffect
}
export type SettingsKey = keyof AppSettings
export type SettingsEntries = { [K in SettingsKey]: SettingsSchemaEntry<AppSettings[K]> }
type PostStep = (
  values: AppSettings,
  context: SettingsNormalizeContext,
  raw: Record<string, unknown>,
) => AppSettings

export interface SettingsSchema {
  /** All settings. Lists and files have them in this order. */
  entries: SettingsEntries
  /** Rules that involve several settings. They are applied after each value was normalized. */
  postNormalize: readonly PostStep[]
}
type AnyEntry = SettingsSchemaEntry<unknown>
const listEntries = ({ entries }: SettingsSchema) => Object.entries(entries) as [SettingsKey, AnyEntry][]

export function cloneSettingValue<T>(value: T, clone?: (value: T) => T): T {
  if (clone) return clone(value)
  return typeof value === 'object' && value !== null ? (JSON.parse(JSON.stringify(value)) as T) : value
}
function build(schema: SettingsSchema, valueOf: (key: SettingsKey, entry: AnyEntry) => unknown): AppSettings {
  const pairs = listEntries(schema).map(([key, entry]) => [key, valueOf(key, entry)])
  return Object.fromEntries(pairs) as AppSettings
}

export function createSettingsDefaults(schema: SettingsSchema): AppSettings {
  return build(schema, (_, entry) => cloneSettingValue(entry.default, entry.clone))
}
export function cloneSettingsValues(schema: SettingsSchema, values: AppSettings): AppSettings {
  return build(schema, (key, entry) => cloneSettingValue(values[key] as unknown, entry.clone))
}
export function settingsForSubmit(schema: SettingsSchema, values: AppSettings): AppSettings {
  return build(schema, (key, entry) =>
    entry.submit ? entry.submit(values[key]) : cloneSettingValue(values[key] as unknown, entry.clone),
  )
}

/** Returns complete and valid settings, whatever was stored or received. */
export function normalizeSettings(
  schema: SettingsSchema,
  raw: unknown,
  context: SettingsNormalizeContext = {},
): AppSettings {
  const source = isPlainRecord(raw) ? raw : {}
  const values = build(schema, (key, entry) => {
    const fallback = cloneSettingValue(entry.default, entry.clone)
    const given = Object.hasOwn(source, key) ? source[key] : undefined
    if (entry.normalize) return entry.normalize(given, fallback, context)
    return given === undefined ? fallback : given
  })
  return schema.postNormalize.reduce((current, step) => step(current, context, source), values)
}

export function settingsSectionEntries(
  schema: SettingsSchema,
  section: string,
): { key: SettingsKey; descriptor: AnyEntry }[] {
  return listEntries(schema)
    .filter(([, entry]) => entry.section === section)
    .map(([key, descriptor]) => ({ key, descriptor }))
}
export function changedSettingsKeys(schema: SettingsSchema, a: AppSettings, b: AppSettings): SettingsKey[] {
  return listEntries(schema)
    .filter(([key]) => !settingValuesEqual(a[key], b[key]))
    .map(([key]) => key)
}

/** Whether two values have the same content. A missing field isn't the same as null. */
export function settingValuesEqual(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) return false
  if (Array.isArray(a) !== Array.isArray(b)) return false
  const keys = Object.keys(a)
  return (
    keys.length === Object.keys(b).length &&
    keys.every(
      key =>
        Object.hasOwn(b, key) &&
        settingValuesEqual((a as Record<string, unknown>)[key], (b as Record<string, unknown>)[key]),
    )
  )
}

/*
 * Turns the text of a settings file into a plan of changes against the current settings, and the
 * chosen part of that plan into a patch. The text is parsed and checked, and content of version 1
 * is renamed to the present keys. Each accepted value is then joined with its current counterpart,
 * and only after that is everything normalized together and compared with the draft. Nothing is
 * saved here: the caller gets a plan, can group it for display, and asks for the patch of the
 * chosen keys.
 */
import { mayDeviceChange } from '@shared/remote-control/setting-rights.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import {
  normalizeSettings,
  type SettingsKey,
  type SettingsSchemaEntry,
  settingValuesEqual,
} from './schema-engine.ts'
import { describeSettingsChange } from './search/describe-change.ts'
import type { SettingsSearchEntry } from './search/entry.ts'
import { findSettingsEntriesForKey } from './search/registry.ts'
import { SETTINGS_FILE_FORMAT, SETTINGS_FILE_VERSION } from './settings-file.ts'
import { settingsSchema } from './settings-schema.ts'
import { getSettingsTabLabel, settingsTabs } from './settings-tabs.ts'

type Values = Record<string, unknown>
const NOT_OURS = 'This file is not an Orvo settings file.'

/**
 * Changes `record` in place and overwrites a value that `to` already has. Without the early
 * return, a missing key would turn into one with the value `undefined`.
 */
function move(record: Values, from: string, to: string): void {
  if (!Object.hasOwn(record, from)) return
  record[to] = record[from]
  delete record[from]
}
/** Converts settings from version 1, in which scripts were called "tasks". */
function migrateSettingsV1(old: Values): Values {
  // The steps below write in place, so they work on a deep copy and leave the parsed input as it
  // was.
  const settings = structuredClone(old)
  move(settings, 'taskHistoryCacheSize', 'scriptHistoryCacheSize')
  move(settings, 'autoRescanProjectTasks', 'autoRescanProjectScripts')
  const policies = settings.defaultWorkspaceTemplatePanePolicies
  if (isPlainRecord(policies)) {
    move(policies, 'task', 'script')
    delete policies.issueBoard
  }
  const { notifications, projectNotificationInheritedRows: rows } = settings
  // The file can contain anything, so each level is checked before it is entered. Parts with an
  // unexpected shape stay as they are and are left to normalization.
  if (isPlainRecord(notifications)) {
    if (isPlainRecord(notifications.defaults)) move(notifications.defaults, 'task', 'script')
    if (isPlainRecord(notifications.projectOverrides))
      for (const override of Object.values(notifications.projectOverrides))
        if (isPlainRecord(override) && isPlainRecord(override.rules)) move(override.rules, 'task', 'script')
  }
  // Rows are texts that start with the path of a rule: `rules.task.failure` becomes
  // `rules.script.failure`. The dot after `task` in the pattern keeps `rules.tasks.stepFinished`
  // unchanged.
  if (isPlainRecord(rows))
    for (const [projectId, list] of Object.entries(rows))
      if (Array.isArray(list))
        rows[projectId] = list.map((row: unknown) =>
          typeof row === 'string' ? row.replace(/^rules\.task\./, 'rules.script.') : row,
        )
  return settings
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    // Null isn't a plain record, so broken JSON leads to the same message as a file of another
    // kind.
    return null
  }
}
/** Reads a settings file of any version. Throws an error with a message for the person. */
export function parseSettingsFile(text: string): Values {
  const file = parseJson(text)
  if (!isPlainRecord(file) || file.format !== SETTINGS_FILE_FORMAT || !isPlainRecord(file.settings))
    throw new Error(NOT_OURS)
  const { settings, version } = file
  // The format was checked first, so the messages about versions only appear for files of this
  // application.
  if (typeof version !== 'number' || !Number.isInteger(version) || version < 1)
    throw new Error('This settings file has an unknown version.')
  if (version > SETTINGS_FILE_VERSION)
    throw new Error('This settings file comes from a newer version of Orvo. Update the app to import it.')
  return version === 1 ? migrateSettingsV1(settings) : settings
}

/** The name under which the settings show an entry of a list. */
function nameOfEntry(entry: unknown): string {
  // An entry that isn't a record, such as the pattern `.env`, serves as its own id. Empty or
  // non-text names are skipped, and the JSON text is the last resort.
  const { id, label, name } = isPlainRecord(entry) ? entry : { id: entry }
  const isName = (text: unknown): text is string => typeof text === 'string' && text !== ''
  return [name, label, id].find(isName) ?? JSON.stringify(entry)
}
/**
 * Joins an imported value with the current one. Lists are joined by the ids of their entries, so entries that the file lacks stay.
 * The names of entries that are replaced or removed are added to `lost`.
 */
function joinValues(current: unknown, imported: unknown, lost: string[]): unknown {
  if (isPlainRecord(current) && isPlainRecord(imported)) {
    // Only keys that both sides have are joined further. Keys that only one side has are kept from
    // that side, so overrides for `shop` here and `till` in the file end up together.
    const joined = Object.entries(imported).map(([key, value]) => [
      key,
      Object.hasOwn(current, key) ? joinValues(current[key], value, lost) : value,
    ])
    return { ...current, ...(Object.fromEntries(joined) as Values) }
  }
  // Single values and values of different kinds come from the file as they are, and add nothing to
  // `lost`.
  if (!Array.isArray(current) || !Array.isArray(imported)) return imported
  const idOf = (entry: unknown) => (isPlainRecord(entry) ? entry.id : undefined)
  const others = imported as unknown[]
  // A single entry without a text id makes matching impossible, and the imported list then
  // replaces the current one. An empty imported list leaves current entries with ids in place.
  const hasIds = [...current, ...others].every(entry => typeof idOf(entry) === 'string')
  // Current entries keep their positions and new ones follow. Current a, b and imported b, c give
  // a, the imported b, c. If the file repeats a current id, its first entry wins.
  const joined = hasIds
    ? [
        ...current.map((entry: unknown) => others.find(other => idOf(other) === idOf(entry)) ?? entry),
        ...others.filter(other => !current.some(entry => idOf(entry) === idOf(other))),
      ]
    : others
  // Compares content instead of ids, so a replaced entry counts as gone although its id is still
  // there.
  const gone = current.filter(entry => !joined.some(other => settingValuesEqual(other, entry)))
  lost.push(...gone.map(nameOfEntry))
  return joined
}

export interface SettingsImportChange {
  key: SettingsKey
  value: unknown
  /** Names of entries in lists that the import would replace or remove. */
  lost: string[]
  /** Whether the value only makes sense on the computer from which it was exported. */
  machine: boolean
}
/**
 * Each top-level name in the file ends up in exactly one of these four places.
 */
export interface SettingsImportPlan {
  changes: SettingsImportChange[]
  unchangedCount: number
  localOnlyKeys: SettingsKey[]
  /** Names of settings in the file that this application doesn't know. */
  ignoredKeys: string[]
}

export function buildSettingsImportPlan(
  text: string,
  draft: AppSettings,
  {
    isRemoteControlClient,
    validProjectIds,
  }: { validProjectIds: readonly string[]; isRemoteControlClient: boolean },
): SettingsImportPlan {
  const given = parseSettingsFile(text)
  const plan: SettingsImportPlan = { changes: [], unchangedCount: 0, localOnlyKeys: [], ignoredKeys: [] }
  // Imported values are checked together with the current ones, because some rules involve several settings.
  const merged: Values = { ...draft }
  const entries = new Map(Object.entries(settingsSchema.entries) as [string, SettingsSchemaEntry<unknown>][])
  // Has one list for each accepted key. Its keys also decide which settings are compared after
  // normalization.
  const lost = new Map<SettingsKey, string[]>()
  for (const [name, raw] of Object.entries(given)) {
    const entry = entries.get(name)
    const key = name as SettingsKey
    const isSecret = entry?.portability === 'secret' && !entry.importValue
    if (!entry || isSecret) plan.ignoredKeys.push(name)
    else if (isRemoteControlClient && !mayDeviceChange(key, draft.remoteControlPermissions))
      plan.localOnlyKeys.push(key)
    else {
      // `importValue` gets a value that was already normalized on its own, together with the
      // current one, from which it can restore what the export left out. Other values stay raw
      // until the common normalization below.
      const value = entry.importValue
        ? entry.importValue(normalizeSettings(settingsSchema, { [key]: raw })[key], draft[key])
        : raw
      lost.set(key, [])
      merged[key] = joinValues(draft[key], value, lost.get(key)!)
    }
  }
  const next = normalizeSettings(settingsSchema, merged, { validProjectIds })
  for (const [key, names] of lost) {
    const machine = entries.get(key)!.portability === 'machine'
    // Compares the normalized value: a zoom of 9 in the file becomes 2, which is no change if the
    // current zoom is 2.
    if (settingValuesEqual(next[key], draft[key])) plan.unchangedCount++
    else plan.changes.push({ key, value: next[key], lost: names, machine })
  }
  return plan
}

export function settingsImportPatch(
  { changes }: SettingsImportPlan,
  chosen: readonly SettingsKey[],
): Partial<AppSettings> {
  const picked = changes.filter(({ key }) => chosen.includes(key))
  // The values are copied, so later edits of the patched settings don't reach into the plan.
  return Object.fromEntries(picked.map(({ key, value }) => [key, structuredClone(value)]))
}

export interface SettingsImportGroup {
  id: string
  title: string
  rows: { key: SettingsKey; label: string; summary: string; lost: string[]; machine: boolean }[]
}
export function groupImportChanges(
  changes: readonly SettingsImportChange[],
  draft: AppSettings,
  entries: readonly SettingsSearchEntry[],
): SettingsImportGroup[] {
  const groups = new Map<string, SettingsImportGroup & { rank: number }>()
  for (const { key, lost, machine, value } of changes) {
    const change = { keys: [key], before: { [key]: draft[key] }, after: { [key]: value } }
    const { entry, label, summary } = describeSettingsChange(change, draft, entries)
    // If no entry describes the change, the first entry that belongs to the key at least gives the
    // row a tab and its label.
    const fallback = entry ? undefined : findSettingsEntriesForKey(key, entries)[0]
    const tab = (entry ?? fallback)?.tab
    const section = entry?.section ?? null
    const id = tab ? `${tab}:${section ?? ''}` : 'other'
    const group = groups.get(id) ?? {
      id,
      title: tab ? [getSettingsTabLabel(tab), section].filter(Boolean).join(' › ') : 'Other',
      rows: [],
      rank: tab ? settingsTabs.findIndex(one => one.value === tab) : settingsTabs.length,
    }
    group.rows.push({
      key,
      label: fallback ? getSettingsTabLabel(fallback.tab) : label,
      summary,
      lost,
      machine,
    })
    groups.set(id, group)
  }
  // "Other" has a rank beyond the last tab, so it comes last. Sorting is stable, so sections of
  // one tab keep the order of their first changes.
  return [...groups.values()].toSorted((a, b) => a.rank - b.rank)
}

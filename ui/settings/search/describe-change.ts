/*
 * Turns a settings change into a title, a label and a short summary. It finds the rows for each
 * changed key, keeps those that the change affected, and uses the first one as the target to open.
 * Without a row, the text is made from the setting keys.
 */
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { type SettingsKey, settingValuesEqual } from '../schema-engine.ts'
import type { SettingsChange } from '../settings-history.ts'
import { getSettingsTabLabel } from '../settings-tabs.ts'
import {
  identifierText,
  readSettingsEntry,
  settingsEntryValueText,
  type SettingsSearchEntry,
} from './entry.ts'
import { findSettingsEntriesForKey } from './registry.ts'

export interface SettingsChangeDescription {
  title: string
  label: string
  /** The settings row that opens when the change is clicked. */
  entry: SettingsSearchEntry | null
  summary: string
  keyLabels: Partial<Record<SettingsKey, string>>
}

/** Describes a change of the settings with the names that the settings pages use. */
export function describeSettingsChange(
  change: Pick<SettingsChange, 'keys' | 'before' | 'after'>,
  base: AppSettings,
  entries: readonly SettingsSearchEntry[],
): SettingsChangeDescription {
  // The changed values are laid over `base`, because the functions that read a row expect complete
  // settings.
  const before = { ...base, ...change.before }
  const after = { ...base, ...change.after }
  const hasChanged = (entry: SettingsSearchEntry) =>
    !settingValuesEqual(readSettingsEntry(entry, before), readSettingsEntry(entry, after))

  const keyLabels: SettingsChangeDescription['keyLabels'] = {}
  // A set counts a row once even if it edits several changed keys. It also keeps insertion order,
  // which decides the first row.
  const found = new Set<SettingsSearchEntry>()
  for (const key of change.keys) {
    const all = findSettingsEntriesForKey(key, entries)
    // Several rows can edit parts of one setting, so only those whose own part differs are kept. A
    // single row is kept without this check.
    const kept = all.length > 1 ? all.filter(hasChanged) : all
    keyLabels[key] = kept[0]?.label ?? identifierText(key)
    for (const entry of kept) found.add(entry)
  }
  const [entry = null] = found
  // With three rows found, the label is that of the first one followed by '+2'.
  const label = entry
    ? `${entry.label}${found.size > 1 ? ` +${found.size - 1}` : ''}`
    : change.keys.map(identifierText).join(', ')

  function summarize(): string {
    // Counts keys, not rows, so it can differ from the number in the label.
    if (change.keys.length > 1) return `${change.keys.length} settings`
    if (!entry || found.size > 1) return ''
    const [from, to] = [settingsEntryValueText(entry, before), settingsEntryValueText(entry, after)]
    // Different values can have the same text, such as 'Customized'. An arrow between equal texts
    // would say nothing, so the summary stays empty.
    return from === to ? '' : `${from} → ${to}`
  }
  return {
    title: entry ? `${getSettingsTabLabel(entry.tab)} › ${label}` : label,
    label,
    entry,
    summary: summarize(),
    keyLabels,
  }
}

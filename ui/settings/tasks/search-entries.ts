/*
 * Builds the rows through which the settings search finds, reads and resets the task settings.
 * Visible fields that share a row id are merged into one row, whose tracker handles them together,
 * and a fixed row for the sizes comes last. Readers and resets get whole settings objects; a reset
 * returns only a new `tasks` value and leaves its inputs as they are.
 */
import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { SettingsSearchContext, SettingsSearchEntry, SettingTracker } from '../search/entry.ts'
import { getTaskSettingsFieldValue, setTaskSettingsFieldValue } from './field-values.ts'
import {
  filterVisibleSettingsFields,
  type TaskSettingsField,
  taskSettingsFieldGroups,
  taskSettingsFieldId,
  taskSettingsSubtabOfFieldId,
  taskSizeFields,
  taskSizeShapeOptions,
} from './fields.ts'
import { taskStepLabels } from './step-labels.ts'
import { retireTaskSize } from './sizes.ts'

function taskFieldsTracker(fields: readonly TaskSettingsField[]): SettingTracker {
  return {
    keys: ['tasks'],
    // An unset field reads as null, so the list has one entry for each field, in the same order.
    read: ({ tasks }) => fields.map(field => getTaskSettingsFieldValue(tasks, field) ?? null),
    // Each step sets one field on the result of the step before, so a row with several fields
    // resets them together.
    reset: ({ tasks }, defaults) => ({
      tasks: fields.reduce(
        (current, field) =>
          setTaskSettingsFieldValue(current, field, getTaskSettingsFieldValue(defaults.tasks, field)),
        tasks,
      ),
    }),
  }
}
function resetSizes({ tasks }: AppSettings, { tasks: defaults }: AppSettings): Partial<AppSettings> {
  const isDefault = (id: string) => defaults.sizes.some(size => size.id === id)
  const added = tasks.sizes.filter(({ id }) => !isDefault(id))
  // Retiring a size doesn't touch the global default size, so it is settled here: if the default
  // is an added size such as `xs`, it falls back to the shipped default.
  const defaultSize = isDefault(tasks.defaultSize) ? tasks.defaultSize : defaults.defaultSize
  // Dropping the added sizes from the list isn't enough: retiring records their ids as used and
  // removes them as default size from project overrides.
  const kept = added.reduce((current, { id }) => retireTaskSize(current, id), tasks)
  return { tasks: { ...kept, defaultSize, sizes: defaults.sizes } }
}

const SIZES: SettingsSearchEntry = {
  id: 'tasks.sizes',
  tab: 'tasks',
  subTab: 'sizes',
  section: 'Sizes',
  label: 'Sizes',
  description: 'The sizes a task can take, smallest first, and the workflow each one runs.',
  keywords: [
    [
      'Sizes',
      'Size label',
      'Shape',
      'Add size',
      ...[...taskSizeShapeOptions, ...taskSizeFields].map(({ label }) => label),
    ].join(' '),
  ],
  keys: ['tasks'],
  read: ({ tasks }) => tasks.sizes,
  reset: resetSizes,
}

export function taskSettingsSearchEntries({ settings }: SettingsSearchContext): SettingsSearchEntry[] {
  const tasks = settings.tasks as unknown as Readonly<Record<string, unknown>>
  // A map keeps insertion order, so rows follow the groups. A field whose id already has a row
  // joins it and keeps that row's section.
  const rows = new Map<string, { section: string; fields: TaskSettingsField[] }>()
  for (const { fields, label: section } of taskSettingsFieldGroups)
    for (const field of filterVisibleSettingsFields(fields, key => tasks[key])) {
      // Only an explicit false leaves a field out; a field that doesn't say is included.
      if (field.global === false) continue
      const id = taskSettingsFieldId(field)
      const row = rows.get(id)
      if (row) row.fields.push(field)
      else rows.set(id, { section, fields: [field] })
    }
  const entries = [...rows].map(([id, { fields, section }]): SettingsSearchEntry => {
    // A row is created together with its first field, so index 0 exists and supplies the texts for
    // the whole row.
    const { description, label, step } = fields[0]!
    return {
      id,
      tab: 'tasks',
      subTab: taskSettingsSubtabOfFieldId(id),
      section,
      label: step ? taskStepLabels[step] : label,
      description,
      keywords: step && ['Step mode', 'Max parallel'],
      ...taskFieldsTracker(fields),
    }
  })
  return [...entries, SIZES]
}

/*
 * Reads, writes and counts task settings through their field definitions, so that general
 * settings, project overrides and sizes can share the same code. A field's `key` picks a property
 * and its optional `step` a member of the record stored there. Writing returns a copy and removes
 * emptied records, which means that a missing key stands for a value that isn't set. The counts
 * use the same convention to tell which subtabs a project has modified.
 */
import type { TaskProjectOverride } from '@shared/settings/task-settings.ts'
import { type TaskSize, parseTaskShape } from '@shared/task-sizes.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import {
  getTaskSettingsGroups,
  type TaskSettingsField,
  type TaskSettingsFieldGroup,
  type TaskSettingsSubtab,
  taskSettingsSubtabs,
} from './fields.ts'
import { dropOtherShapeFields } from './sizes.ts'

const valueOf = (record: object | undefined, key: string): unknown =>
  (record as Record<string, unknown> | undefined)?.[key]

export function getTaskSettingsFieldValue(
  record: object | undefined,
  { key, step }: TaskSettingsField,
): unknown {
  const value = valueOf(record, key)
  // A missing record or step gives undefined rather than an error.
  return step ? valueOf(value as object | undefined, step) : value
}

function withMember<T extends object>(record: T, key: string, value: unknown): T {
  const { [key]: _old, ...others } = record as Record<string, unknown>
  // Zero, false and empty text are real values and are stored; only null and undefined remove the
  // key.
  return (value === null || value === undefined ? others : { ...record, [key]: value }) as T
}
/** Sets the value of a field in the task settings. Null removes it. */
export function setTaskSettingsFieldValue<T extends object>(
  record: T,
  { key, step }: TaskSettingsField,
  value: unknown,
): T {
  if (!step) return withMember(record, key, value)
  const steps = withMember((valueOf(record, key) as object | undefined) ?? {}, step, value)
  // When the last step is cleared, the whole record goes too, so that no empty object stays
  // behind.
  return withMember(record, key, Object.keys(steps).length ? steps : null)
}
export function setTaskSettingsListField<T extends object>(
  record: T,
  field: TaskSettingsField,
  list: readonly string[],
): T {
  // An empty list counts as not set, so it can't be stored as an override of its own.
  return setTaskSettingsFieldValue(record, field, list.length ? list : null)
}

/** Counts how many values are set, including those of nested records. */
function countSettingValues(value: unknown): number {
  // Example: { defaultSize: 'm', maxParallel: { a: 2, b: null } } counts 1 + 1 + 0 = 2. Empty
  // records add nothing.
  if (value === null || value === undefined) return 0
  if (!isPlainRecord(value)) return 1
  return Object.values(value).reduce<number>((sum, member) => sum + countSettingValues(member), 0)
}
export function countTaskSizeOverrides(
  override: TaskProjectOverride | undefined,
  sizes: readonly TaskSize[],
): number {
  if (!override) return 0
  const { sizes: own = {}, ...others } = override
  // The sum starts with the values outside `sizes`. Those of each size are first reduced to the
  // fields that fit its shape, so leftovers from another shape aren't counted.
  return Object.entries(own).reduce((sum, [id, values]) => {
    const shape = parseTaskShape(sizes.find(size => size.id === id)?.shape)
    return sum + countSettingValues(dropOtherShapeFields(values, shape))
  }, countSettingValues(others))
}

function hasTaskFieldOverrides(
  override: TaskProjectOverride,
  groups: readonly TaskSettingsFieldGroup[],
): boolean {
  return groups.some(({ fields }) =>
    fields.some(field => countSettingValues(getTaskSettingsFieldValue(override, field)) > 0),
  )
}
export function listModifiedTaskSubtabs(
  override: TaskProjectOverride,
  sizes: readonly TaskSize[],
): TaskSettingsSubtab[] {
  const isModified = (subtab: TaskSettingsSubtab) => {
    // Passes on only `sizes`, because the count would otherwise include overrides that belong to
    // other subtabs.
    if (subtab === 'sizes') return countTaskSizeOverrides({ sizes: override.sizes }, sizes) > 0
    // The agent choices in `ai` have no field definition, so the check of the groups below would
    // miss them.
    if (subtab === 'steps' && Object.keys(override.ai ?? {}).length) return true
    return hasTaskFieldOverrides(override, getTaskSettingsGroups(subtab))
  }
  return taskSettingsSubtabs.map(({ value }) => value).filter(isModified)
}

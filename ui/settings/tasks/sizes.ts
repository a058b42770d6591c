/*
 * Holds the operations behind editing task sizes: making ids, checking names, switching shapes,
 * overriding per project, retiring and reordering. They all return new values and leave their
 * arguments unchanged, so a caller must store the result. Ids are what tasks and projects refer
 * to, which is why retiring a size records its id.
 */
import { withoutAccents } from '@shared/plain-letters.ts'
import type { TaskProjectOverride, TaskSettings } from '@shared/settings/task-settings.ts'
import {
  BUILTIN_TASK_SIZE_IDS,
  type TaskShape,
  type TaskSize,
  type TaskSizeSettings,
} from '@shared/task-sizes.ts'
import { type TaskSettingsField, taskSizeFields } from './fields.ts'

const MAX_ID_LENGTH = 20
const MAX_RETIRED = 256

/**
 * Creates the id of a new task size from its label. Ids of deleted sizes aren't used again, because tasks may still refer to
 * them.
 */
export function makeTaskSizeId(
  label: string,
  sizes: readonly TaskSize[],
  otherIds: readonly string[] = [],
): string {
  // For "A label of more than twenty letters", this gives `a-label-of-more-than` after the cut at
  // 20 characters. Dashes are trimmed after the cut, because the cut itself can leave one at the
  // end. A label with no usable characters gives `size`.
  const plain = withoutAccents(label).toLowerCase()
  const cut = plain.replace(/[^a-z\d]+/g, '-').slice(0, MAX_ID_LENGTH)
  const base = cut.replace(/^-+|-+$/g, '') || 'size'
  // Ids of deleted sizes are only avoided if the caller passes them in `otherIds`.
  const taken = new Set([...BUILTIN_TASK_SIZE_IDS, ...sizes.map(({ id }) => id), ...otherIds])
  let id = base
  // Numbering starts at 2, so `m` becomes `m-2`, then `m-3`. The number is added after the cut, so
  // an id can be longer than the limit.
  for (let number = 2; taken.has(id); number++) id = `${base}-${number}`
  return id
}
/**
 * A name also clashes with another size's id, not just its label. Case and outer spaces are
 * ignored, and a blank name is never a duplicate.
 */
export function isDuplicateTaskSizeName(name: string, sizes: readonly TaskSize[], ownId: string): boolean {
  const wanted = name.trim().toLowerCase()
  return (
    wanted !== '' &&
    sizes.some(({ id, label }) => id !== ownId && (id === wanted || label.trim().toLowerCase() === wanted))
  )
}

export function taskSizeFieldsForShape(shape: TaskShape | undefined): TaskSettingsField[] {
  return taskSizeFields.filter(field => !field.shape || field.shape === shape)
}
/**
 * Keeps keys that no field describes, such as `id` and `label`; only values of fields tied to a
 * different shape are removed.
 */
export function dropOtherShapeFields<T extends TaskSizeSettings>(size: T, shape: TaskShape | undefined): T {
  const others = taskSizeFields.filter(field => field.shape && field.shape !== shape)
  const kept = Object.entries(size).filter(([key]) => !others.some(field => field.key === key))
  return Object.fromEntries(kept) as T
}
export function setTaskSizeShape(size: TaskSize, shape: TaskShape | undefined): TaskSize {
  const { shape: _shape, ...others } = dropOtherShapeFields(size, shape)
  // Without a shape the key is left out entirely, not stored as undefined.
  return shape ? { ...others, shape } : others
}
/** Changes what a project overrides for a task size. Objects that become empty are removed. */
export function updateTaskSizeOverride(
  override: TaskProjectOverride,
  sizeId: string,
  change: (settings: TaskSizeSettings) => TaskSizeSettings,
): TaskProjectOverride {
  const { sizes = {}, ...rest } = override
  const { [sizeId]: current = {}, ...others } = sizes
  const next = change(current)
  // An override without values is removed rather than kept as an empty object, first for the size
  // and then for `sizes` itself.
  const all = Object.keys(next).length ? { ...others, [sizeId]: next } : others
  return Object.keys(all).length ? { ...rest, sizes: all } : rest
}

/**
 * Retiring the same id twice is harmless: it moves to the end of the list instead of appearing
 * twice. Beyond 256 ids the oldest are forgotten. The global `defaultSize` isn't changed, so the
 * caller must replace it if it names this size.
 */
export function retireTaskSize(settings: TaskSettings, sizeId: string): TaskSettings {
  const retired = (settings.retiredSizes ?? []).filter(id => id !== sizeId)
  const projectOverrides = Object.entries(settings.projectOverrides).flatMap(([projectId, override]) => {
    if (override.defaultSize !== sizeId) return [[projectId, override] as const]
    const { defaultSize: _size, ...others } = override
    // A project that overrode nothing but the default size loses its entry.
    return Object.keys(others).length ? [[projectId, others] as const] : []
  })
  return {
    ...settings,
    retiredSizes: [...retired, sizeId].slice(-MAX_RETIRED),
    projectOverrides: Object.fromEntries(projectOverrides),
    sizes: settings.sizes.filter(({ id }) => id !== sizeId),
  }
}

/**
 * Swaps the item with the one `offset` places away; the items between stay put. If the id is
 * unknown or the target is outside the list, the result is an unchanged copy.
 */
export function moveItemById<T extends { id: string }>(list: readonly T[], id: string, offset: number): T[] {
  const from = list.findIndex(item => item.id === id)
  const to = from + offset
  const moved = [...list]
  if (from >= 0 && to >= 0 && to < list.length) [moved[from], moved[to]] = [moved[to]!, moved[from]!]
  return moved
}
export function replaceById<T extends { id: string }>(
  list: readonly T[],
  id: string,
  change: (item: T) => T,
): T[] {
  return list.map(item => (item.id === id ? change(item) : item))
}

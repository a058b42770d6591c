/*
 * Edits task settings either for all projects or as overrides of the selected project. With a
 * project, reads try its override first and writes go to it; without one, both use the general
 * settings. `useTaskSettingsProjectOverride` holds the override writes and reaches its data only
 * through the functions passed in, and `useTaskSettingsEditor` adds the selection and the
 * questions about fields. Changes replace `settingsDraft.tasks` as a whole, and nothing here
 * flushes them.
 */
import type { AgentSelection } from '@shared/ai-modes.ts'
import type { Project } from '@shared/contract/workspace.ts'
import type { TaskProjectOverride, TaskSettings } from '@shared/settings/task-settings.ts'
import type { TaskWorkflowPhase } from '@shared/task-sizes.ts'
import { computed, type ComputedRef } from 'vue'
import {
  countTaskSizeOverrides,
  getTaskSettingsFieldValue,
  listModifiedTaskSubtabs,
  setTaskSettingsFieldValue,
  setTaskSettingsListField,
} from '@/settings/tasks/field-values.ts'
import {
  filterVisibleSettingsFields,
  type TaskSettingsField,
  type TaskSettingsSubtab,
} from '@/settings/tasks/fields.ts'
import { formatTaskSettingValue } from '@/settings/tasks/setting-values.ts'
import { updateTaskSizeOverride } from '@/settings/tasks/sizes.ts'
import { patchTaskAiOverrides, updateProjectOverride } from '@/settings/task-settings.ts'
import { taskSettingsProjectId } from '@/store/settings/task-settings-page.ts'
import { orderedProjects } from '@/store/workspace/projects/ordered-projects.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export type AiChoicePatch = { [K in keyof AgentSelection]?: AgentSelection[K] | null }

export interface TaskProjectOverrideEditor {
  override: ComputedRef<TaskProjectOverride>
  updateOverride: (change: (override: TaskProjectOverride) => TaskProjectOverride) => void
  /** Changes a setting for the project only. With null, the setting for all projects applies again. */
  updateField: (field: TaskSettingsField, value: unknown) => void
  updateAi: (step: TaskWorkflowPhase, patch: AiChoicePatch) => void
  updateSizeField: (sizeId: string, field: TaskSettingsField, value: unknown) => void
  updateSizeAi: (sizeId: string, step: TaskWorkflowPhase, patch: AiChoicePatch) => void
}
export function useTaskSettingsProjectOverride(of: {
  projectId: () => string
  tasks: () => TaskSettings
  write: (tasks: TaskSettings) => void
}): TaskProjectOverrideEditor {
  // Reads the tasks at the time of the call, so two changes in a row build on each other, provided
  // that `write` stores at once what `tasks` returns.
  const updateOverride: TaskProjectOverrideEditor['updateOverride'] = change =>
    of.write(updateProjectOverride(of.tasks(), of.projectId(), change))
  return {
    override: computed(() => of.tasks().projectOverrides[of.projectId()] ?? {}),
    updateOverride,
    updateField: (field, value) => updateOverride(own => setTaskSettingsFieldValue(own, field, value)),
    updateAi: (step, patch) => updateOverride(own => patchTaskAiOverrides(own, step, patch)),
    // Nests two updates: the outer one changes the project's override, the inner one the part for
    // `sizeId` in it.
    updateSizeField: (sizeId, field, value) =>
      updateOverride(own => updateTaskSizeOverride(own, sizeId, size => setSizeField(size, field, value))),
    updateSizeAi: (sizeId, step, patch) =>
      updateOverride(own =>
        updateTaskSizeOverride(own, sizeId, size => patchTaskAiOverrides(size, step, patch)),
      ),
  }
}
/** Changes a setting for one task size. An empty list removes it, so that the general setting applies again. */
export const setSizeField = <T extends object>(size: T, field: TaskSettingsField, value: unknown): T =>
  Array.isArray(value)
    ? setTaskSettingsListField(size, field, value as string[])
    : setTaskSettingsFieldValue(size, field, value)

export interface TaskSettingsEditor extends TaskProjectOverrideEditor {
  projects: ComputedRef<Project[]>
  /** The project whose settings are edited; null for those of all projects. */
  project: ComputedRef<Project | null>
  overrideCount: ComputedRef<number>
  overriddenSubTabs: ComputedRef<TaskSettingsSubtab[]>
  valueOf: (field: TaskSettingsField) => unknown
  isOverridden: (field: TaskSettingsField) => boolean
  isReadOnly: (field: TaskSettingsField) => boolean
  /**
   * The general value as text, even when the project has its own. Null without a project, or for a
   * field with `global: false`.
   */
  inheritedLabel: (field: TaskSettingsField) => string | null
  visibleFields: (fields: readonly TaskSettingsField[]) => TaskSettingsField[]
  write: (field: TaskSettingsField, value: unknown) => void
  reset: (fields: readonly TaskSettingsField[]) => void
  resetAll: () => void
}

export function useTaskSettingsEditor(): TaskSettingsEditor {
  const { state } = useVelmora()
  const tasks = () => state.settingsDraft.tasks
  const write = (next: TaskSettings) => void (state.settingsDraft.tasks = next)
  const projects = computed(() => orderedProjects({ state }))
  // An id that matches no project gives null, and the editor falls back to the settings of all
  // projects.
  const project = computed(() => projects.value.find(({ id }) => id === taskSettingsProjectId.value) ?? null)
  const own = useTaskSettingsProjectOverride({ projectId: () => project.value?.id ?? '', tasks, write })
  const ownValue = (field: TaskSettingsField) =>
    project.value ? getTaskSettingsFieldValue(own.override.value, field) : undefined
  // Null and undefined both mean not set. An override of `false` or 0 counts as set.
  const isOverridden = (field: TaskSettingsField) => (ownValue(field) ?? null) !== null
  const members = (record: object) => record as Readonly<Record<string, unknown>>

  return {
    ...own,
    projects,
    project,
    overrideCount: computed(() =>
      project.value ? countTaskSizeOverrides(own.override.value, tasks().sizes) : 0,
    ),
    overriddenSubTabs: computed(() =>
      project.value ? listModifiedTaskSubtabs(own.override.value, tasks().sizes) : [],
    ),
    // Uses `??`, so a project's `false` wins over a general `true`; only null or undefined falls
    // through.
    valueOf: field => ownValue(field) ?? getTaskSettingsFieldValue(tasks(), field),
    isOverridden,
    // Follows the same rule as `write` below, which ignores such a field while a project is
    // selected.
    isReadOnly: field => project.value !== null && !field.project,
    inheritedLabel: field =>
      project.value && field.global !== false
        ? formatTaskSettingValue(field.kind, getTaskSettingsFieldValue(tasks(), field), tasks().sizes)
        : null,
    // Visibility is decided on the values in effect: the project's own, then the general ones.
    // Fields with `global: false` drop out unless a project is selected.
    visibleFields: fields =>
      filterVisibleSettingsFields(
        fields,
        key => (project.value && members(own.override.value)[key]) ?? members(tasks())[key],
      ).filter(({ global }) => project.value || global !== false),
    // The bare `write` called inside is the constant above, which replaces the tasks, not this
    // method. Without a project, null and undefined are ignored, because the general settings have
    // nothing to fall back to.
    write(field, value) {
      if (project.value) {
        if (field.project) own.updateField(field, value)
      } else if (value !== null && value !== undefined)
        write(setTaskSettingsFieldValue(tasks(), field, value))
    },
    // Folds the fields into one new override, so resetting 3 fields causes one write, not 3.
    reset: fields =>
      own.updateOverride(current =>
        fields.reduce((next, field) => setTaskSettingsFieldValue(next, field, null), current),
      ),
    resetAll: () => own.updateOverride(() => ({})),
  }
}

import { ref } from 'vue'
import { type TaskSettingsSubtab, taskSettingsSubtabs } from '@/settings/tasks/fields.ts'

/** What the page of the task settings shows; it is the same when the person comes back. */
export const taskSettingsSubtab = ref<TaskSettingsSubtab>('workflow')
/** Whose settings are edited: a project's, or null for those of all projects. */
export const taskSettingsProjectId = ref<string | null>(null)

export function setTaskSettingsFocusTarget(projectId: string | null): void {
  taskSettingsProjectId.value = projectId
}
/** Where something was found that holds for all projects. */
export function showTaskSettings(subtab: string | undefined): void {
  taskSettingsProjectId.value = null
  const known = taskSettingsSubtabs.find(({ value }) => value === subtab)
  if (known) taskSettingsSubtab.value = known.value
}

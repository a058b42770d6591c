import { ref } from 'vue'
import type { TaskSettingsSubtab } from '@/settings/tasks/fields.ts'

/** The part of the task settings that is shown. It is still the same when the person returns to the page. */
export const taskSettingsSubtab = ref<TaskSettingsSubtab>('workflow')
/** The project whose task settings are shown. Null for the settings of all projects. */
export const taskSettingsProjectId = ref<string | null>(null)

export function setTaskSettingsFocusTarget(projectId: string | null): void {
  taskSettingsProjectId.value = projectId
}
export function showTaskSettings(subtab: TaskSettingsSubtab | undefined): void {
  taskSettingsProjectId.value = null
  if (subtab) taskSettingsSubtab.value = subtab
}

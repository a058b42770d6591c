import type { AppState } from '@/model/app/app-state.ts'
import { updateProjectOverride } from '@/settings/task-settings.ts'
import { setTaskSettingsFieldValue } from '@/settings/tasks/field-values.ts'
import { findTaskSettingsField } from '@/settings/tasks/fields.ts'

/** Sets a value that only applies to the tasks of one project. With null, the project uses the general setting. */
export function writeProjectTaskSetting(
  { settingsDraft }: Pick<AppState, 'settingsDraft'>,
  projectId: string,
  fieldId: string,
  value: unknown,
): void {
  const field = findTaskSettingsField(fieldId)
  if (!field) return
  settingsDraft.tasks = updateProjectOverride(settingsDraft.tasks, projectId, override =>
    setTaskSettingsFieldValue(override, field, value),
  )
}

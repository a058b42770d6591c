import type { TaskOverrides } from '@shared/contract/task-records.ts'
import type { TaskOverridesPatch } from '@shared/contract/tasks.ts'
import { mapWorkflowPhases } from '@shared/task-sizes.ts'
import { dropAbsentFields } from '@shared/value-coercers.ts'

/**
 * Changes the settings that a task has in place of the project's. Null removes a setting. If a setting has a value for each step,
 * only the steps in the patch change.
 */
export function patchOverrides(
  overrides: TaskOverrides | undefined,
  patch: TaskOverridesPatch,
): TaskOverrides {
  const result: Record<string, unknown> = { ...overrides }
  for (const [key, value] of Object.entries(patch)) {
    const isPerStep = key === 'stepModes' || key === 'ai'
    const steps = isPerStep && value ? { ...(result[key] as object), ...(value as object) } : undefined
    result[key] = steps ? mapWorkflowPhases(steps, step => step ?? undefined) : (value ?? undefined)
  }
  return dropAbsentFields(result) as TaskOverrides
}

/*
 * Maps each workflow phase to the label shown for its step.
 */
import type { TaskWorkflowPhase } from '@shared/task-sizes.ts'

export const taskStepLabels: Readonly<Record<TaskWorkflowPhase, string>> = {
  planning: 'Planning',
  implementation: 'Implementation',
  review: 'Review',
}

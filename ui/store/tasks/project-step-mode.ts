/*
 * Changes who does a workflow step in one project, after working out which loaded tasks an agent
 * would start on as a result. Each task in that step is tested as if its own mode were 'ai', and
 * the user decides about those that would start. With consent, each of them gets its own override
 * through a command. The project's value goes into the settings draft last, so a cancel leaves
 * both untouched.
 */
import type { Task, TaskWorkflowStep } from '@shared/contract/task-records.ts'
import { isFullAccessModeValue } from '@shared/ai-modes.ts'
import type { TaskStepMode } from '@shared/task-sizes.ts'
import { type FlatTaskSettings, resolveTaskSize } from '@shared/tasks/effective-settings.ts'
import { withStepMode } from '@shared/tasks/task-permissions.ts'
import { roleOfStatus, startsAgent, workflowStepForRole } from '@shared/tasks/workflow-rules.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { listWords } from '@/model/app/texts/formats.ts'
import { askConfirmation } from '../app/confirmation.ts'
import { writeProjectTaskSetting } from './project-task-setting.ts'
import type { TaskCommands } from './task-commands.ts'

/**
 * Four tasks are still listed by number in the question; with five, the title says "5 tasks"
 * instead.
 */
const MAX_NAMES = 4

/** Finds the tasks on which agents would start at once if the project assigned this step to agents. */
function findStarting(
  { settingsDraft, tasks: { byProject, statuses } }: AppState,
  projectId: string,
  project: FlatTaskSettings,
  step: TaskWorkflowStep,
): Task[] {
  const { projectOverrides, sizes } = settingsDraft.tasks
  const ownSizes = projectOverrides[projectId]?.sizes
  function hasOwnMode(task: Task): boolean {
    const size = resolveTaskSize(task, project)
    // A mode set on the task, on its size, or on that size within the project counts as its own.
    // Such a task is left out, because the project's value is not what decides for it.
    const levels = [task.overrides, sizes.find(({ id }) => id === size), size ? ownSizes?.[size] : null]
    return levels.some(level => !!level?.stepModes?.[step])
  }
  return Object.values(byProject[projectId]?.byId ?? {}).filter(task => {
    if (workflowStepForRole(roleOfStatus(statuses, task.status)) !== step || hasOwnMode(task)) return false
    // `project` still holds the old mode here, so the new one is tried out through the task's
    // overrides.
    return startsAgent(
      { statuses, project },
      { ...task, overrides: withStepMode(task.overrides, step, 'ai') },
    )
  })
}

/**
 * Sets whether people or agents do a step in a project. If agents would then start on tasks that people work on, the user is asked
 * about these. Resolves with false if the user cancels.
 */
export async function setProjectStepMode(
  state: AppState,
  commands: Pick<TaskCommands, 'updateTaskOverrides'>,
  projectId: string,
  project: FlatTaskSettings,
  step: TaskWorkflowStep,
  mode: TaskStepMode | null,
): Promise<boolean> {
  const isTurnedOn = project.stepModes[step].value === 'human'
  const starting = isTurnedOn ? findStarting(state, projectId, project, step) : []
  if (starting.length) {
    const isFree =
      step === 'implementation' && isFullAccessModeValue(project.implementationPermissionMode.value)
    const names = starting.map(({ number }) => `#${number}`)
    const answer = await askConfirmation({
      title: `Let agents begin on ${names.length > MAX_NAMES ? `${names.length} tasks` : listWords(names)} now?`,
      description: `${isFree ? 'They have full access. ' : ''}Otherwise, only tasks that come later get an agent.`,
      confirmLabel: 'Start agents',
      secondaryLabel: 'Only later tasks',
    })
    if (!answer) return false
    // The secondary answer writes no overrides but still changes the project below. If one of
    // these commands fails, the error leaves the function before the project's value is written.
    if (answer !== 'secondary')
      for (const { id } of starting) await commands.updateTaskOverrides(id, { stepModes: { [step]: 'ai' } })
  }
  writeProjectTaskSetting(state, projectId, `stepModes.${step}`, mode)
  return true
}

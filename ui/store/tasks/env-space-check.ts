/*
 * Sends a command for a task, after a disk space check if the command would create a worktree. The
 * check receives `send` as a callback, so sending is left to it, with or without the allowance for
 * low space. For moves and retries, the task's target status, its parents and the effective
 * settings are consulted first, to predict whether an agent would start in a new worktree.
 */
import type { CommandPayload, CommandResult } from '@shared/contract/index.ts'
import type { Task } from '@shared/contract/task-records.ts'
import { inheritedTaskSettings } from '@shared/tasks/effective-settings.ts'
import {
  awaitsStart,
  putInto,
  roleOfStatus,
  stepModeOf,
  workflowStepForRole,
} from '@shared/tasks/workflow-rules.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { findTaskById } from '@/model/tasks/task-changes.ts'
import { invokeBackend, isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { runWithWorktreeSpaceCheck } from '../disk-space/worktree-space-check.ts'

type EnvCommand = 'move_task' | 'retry_task_step' | 'create_task_env'

/** Whether moving the task would start an agent in a new worktree, which needs disk space. */
async function startsInNewWorktree(
  task: Task,
  status: string,
  state: AppState,
  load: (id: string) => Promise<Task | null>,
): Promise<boolean> {
  const step = workflowStepForRole(roleOfStatus(state.tasks.statuses, status))
  if (!step || step === 'review') return false
  // A sub-task uses the worktree of its parent.
  let top = task
  // Guards against parents that form a circle: if two tasks name each other as parent, the loop
  // ends after one step.
  const seen = new Set([task.id])
  while (!top.envId && top.parentId && !seen.has(top.parentId)) {
    seen.add(top.parentId)
    const parent = await load(top.parentId)
    if (!parent) break
    top = parent
  }
  if (top.envId) return false
  // The topmost task that was found decides whether a worktree is created, but the task's own
  // settings decide who performs the step.
  const settings = await invokeBackend('get_effective_task_settings', { taskId: top.id })
  if (!settings.effective.autoCreateEnv.value) return false
  const own =
    top.id === task.id ? settings : await invokeBackend('get_effective_task_settings', { taskId: task.id })
  const project = inheritedTaskSettings(own)!
  // Judged as if the task already had the new status, since the command hasn't been sent yet.
  const isLater = awaitsStart({ statuses: state.tasks.statuses, project }, putInto(task, status))
  return !isLater && stepModeOf(project, task, step) === 'ai'
}

/** Sends a command for a task. If that would create a worktree, checks the disk space first. */
export async function runTaskCommandWithEnvCheck<N extends EnvCommand>(
  state: AppState,
  command: N,
  payload: CommandPayload<N>,
): Promise<CommandResult<N>> {
  const send = (allowance: { allowLowDisk?: true } = {}) =>
    invokeBackend(command, { ...payload, ...allowance } as never) as Promise<CommandResult<N>>
  if (!state.ready || !state.settings.diskSpaceUi || isRemoteControlClient()) return await send()
  const load = async (taskId: string) =>
    findTaskById(state.tasks, taskId) ?? (await invokeBackend('get_task', { taskId }))?.task ?? null
  const task = await load(payload.taskId)
  if (!task) return await send()
  // Without a status in the payload, the task's current one counts.
  const status = 'status' in payload ? payload.status : task.status
  if (command !== 'create_task_env' && !(await startsInNewWorktree(task, status, state, load)))
    return await send()
  return await runWithWorktreeSpaceCheck(state, task.projectId, send, {
    title: `Start #${task.number} in a new worktree?`,
  })
}

import type { Task } from '@shared/contract/task-records.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { formatTaskLabel } from '@/model/tasks/task-display.ts'
import { canReadTasks } from '../tasks/task-access.ts'
import { askAppAi } from './ask-app-ai.ts'
import { canUseAppAiAssistant } from './assistant-access.ts'

export const canAskAppAiAboutTasks = (settings: Pick<AppSettings, 'remoteControlPermissions'>): boolean =>
  canUseAppAiAssistant(settings) && canReadTasks(settings)

export function askAppAiAboutTask(task: Pick<Task, 'id' | 'number' | 'projectId' | 'title'>): void {
  const { id: taskId, projectId } = task
  const label = formatTaskLabel(task)
  askAppAi({ context: { contextId: `task:${taskId}`, kind: 'task', label, projectId, taskId } })
}
export function askAppAiAboutTaskBoard(projectId: string, label: string): void {
  askAppAi({ context: { contextId: `task-board:${projectId}`, kind: 'taskBoard', label, projectId } })
}

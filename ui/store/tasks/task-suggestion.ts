/*
 * Decides whether a title may be suggested for a task, and gets a title and size through a single
 * AI request. The backend prepares that request from the project and body, and afterwards turns
 * the raw reply into the result.
 */
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { isTaskActionAllowed } from '@shared/tasks/task-permissions.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { runEphemeralAiRequest } from '../ai/prompts/one-shot-requests.ts'
import { resolveTaskAccess } from './task-access.ts'

export function canSuggestTaskTitle(settings: AppSettings): boolean {
  const { taskPlanningProvider, defaultAiProvider } = settings
  if (!isTaskActionAllowed('suggest', resolveTaskAccess(settings), { statuses: [] })) return false
  // A planning provider of only spaces counts as none, so the default provider then decides.
  return Boolean(taskPlanningProvider?.trim() || defaultAiProvider.trim())
}
export async function suggestTaskTitleAndSize(
  projectId: string,
  body: string,
): Promise<{ title?: string; size?: string } | null> {
  const prepared = await invokeBackend('prepare_task_suggestion', { projectId, body })
  // Without a prepared request the AI isn't called.
  if (!prepared) return null
  return invokeBackend('normalize_task_suggestion', { raw: await runEphemeralAiRequest(prepared) })
}

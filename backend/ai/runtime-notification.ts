/*
 * Decides whether an event of a thread is told to the person, and with what words. The thread's
 * folders lead to a project, the project or the global settings give the rules, and the kind of
 * the event picks one rule and a text. Kinds without a case give null.
 */
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { ThreadGoal } from '@shared/ai/session-records.ts'
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type { CommandResult } from '@shared/contract/index.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { plainFailure } from '@shared/errors.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { findFolderProject } from '../workspace/templates/binding-project.ts'

const MAX_BODY = 200

/** Returns the notification for an event of a thread. Null if the person's settings don't want one. */
export function resolveNotification(
  settings: Partial<AppSettings>,
  projects: readonly Project[],
  thread: Pick<AiThreadSummary, 'title' | 'snippet' | 'cwd' | 'projectRootPath'>,
  event: AiSessionEvent,
  /** The thread's goal, if its agent has just worked on that. */
  goal: ThreadGoal | null = null,
): CommandResult<'resolve_ai_runtime_notification'> {
  const { title, snippet, cwd, projectRootPath } = thread
  // The root path goes first, because a worktree's own folder may lie outside its project.
  const project = findFolderProject(projects, projectRootPath) ?? findFolderProject(projects, cwd)
  const own = settings.notifications?.projectOverrides?.[project?.id ?? '']
  // An enabled override replaces all three rules together. A rule that it leaves out isn't filled
  // in from the global settings.
  const rules = own?.enabled
    ? own.ai
    : {
        sessionComplete: settings.aiNotifyOnSessionComplete,
        permissionRequest: settings.aiNotifyOnPermissionRequest,
        error: settings.aiNotifyOnError,
      }
  // Only an explicit false silences an event. A setting that is undefined counts as wanted.
  const tell = (wanted: boolean | undefined, body: string) =>
    wanted === false ? null : { title, body: body.slice(0, MAX_BODY) }
  switch (event.kind) {
    case 'permission-request':
      return tell(rules.permissionRequest, `Needs your permission: ${event.toolTitle}`)
    case 'question-request': {
      const question = event.questions[0]?.question ?? event.message
      return tell(rules.permissionRequest, question ? `Asks you: ${question}` : 'Asks you something')
    }
    case 'error':
      return tell(rules.error, plainFailure(event.message))
    case 'done':
      // The agent goes on with the next turn.
      if (goal?.status === 'active') return null
      // A goal that is neither active nor completed waits for the person, so the rule for
      // permission requests decides here, not the one for finished turns.
      if (goal && goal.status !== 'completed')
        return tell(rules.permissionRequest, `Needs you for its goal: ${goal.detail ?? goal.objective}`)
      return tell(rules.sessionComplete, snippet ?? 'Finished')
    case 'agent-notification': {
      // The heading takes the place of the thread's title, so the thread's title becomes the body
      // if the agent gave none.
      const { title: heading, body = title, urgency } = event.notification
      const told = tell(settings.aiAgentNotifications, body)
      return told && { ...told, title: heading, ...(urgency && { urgency }) }
    }
    default:
      return null
  }
}

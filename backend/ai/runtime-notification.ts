import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type { CommandResult } from '@shared/contract/index.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'

const MAX_BODY = 200

/** What to tell a person who looks elsewhere; null when they don't want to hear of it. */
export function resolveNotification(
  settings: Partial<AppSettings>,
  { title, snippet }: Pick<AiThreadSummary, 'title' | 'snippet'>,
  event: AiSessionEvent,
): CommandResult<'resolve_ai_runtime_notification'> {
  const { aiNotifyOnPermissionRequest, aiNotifyOnError, aiNotifyOnSessionComplete, aiAgentNotifications } =
    settings
  const tell = (wanted: boolean | undefined, body: string, urgency?: string) =>
    wanted === false ? null : { title, body: body.slice(0, MAX_BODY), ...(urgency && { urgency }) }
  switch (event.kind) {
    case 'permission-request':
      return tell(aiNotifyOnPermissionRequest, `Needs your permission: ${event.toolTitle}`)
    case 'error':
      return tell(aiNotifyOnError, event.message.replace(/^agent-(auth-required|unavailable):[^:]*:/, ''))
    case 'done':
      return tell(aiNotifyOnSessionComplete, snippet ?? 'Finished')
    case 'agent-notification': {
      const { title: heading, body, urgency } = event.notification
      return tell(aiAgentNotifications, body ?? heading, urgency)
    }
    default:
      return null
  }
}

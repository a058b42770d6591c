/*
 * Takes the data of a clicked system notification and brings up what it is about. An automation
 * run, a task and a pull request are recognised by their own fields and handled first. What
 * remains needs an inbox key, which is offered to `requestReveal` and then to the inbox notifier.
 * Only if neither takes it is the thread or terminal opened directly.
 */
import { isPlainRecord } from '@shared/value-coercers.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { threadIdOfInboxKey } from '@/model/ai/threads/session-keys.ts'
import { resolveAiThreadEntry } from '@/model/ai/threads/thread-entries.ts'
import { getActivePlatformAdapter, hasBackend } from '@/platform/backend-bridge.ts'
import { scriptInboxKey } from '@/model/terminals/script-ids.ts'
import type { ThreadOpener } from '../ai/open-thread.ts'
import { openAutomationRun } from '../automations/open-run.ts'
import { attempt } from '../app/attempt.ts'
import type { PaneOpeners } from '../workspace/panes/pane-openers.ts'
import type { ActivitySlice } from '../explorer/activity-slice.ts'
import { requestPaneReveal } from '../workspace/panes/pane-reveal.ts'
import { getInboxNotifier } from './notifier-slot.ts'
import { requestReveal } from './reveal-requests.ts'
import { requestThreadItemFocus } from './thread-item-focus.ts'

type Opener = Pick<ThreadOpener, 'openAiThreadFromHistory'> &
  Pick<PaneOpeners, 'openAutomationPaneInDedicatedTab' | 'openPane' | 'openTaskPane'> &
  Pick<ActivitySlice, 'refreshActivity'>

async function openTerminal(state: AppState, store: Opener, inboxKey: string): Promise<void> {
  // Must finish first, because the binding is then searched in `state.activity.items`.
  await store.refreshActivity()
  const binding = state.activity.items.find(({ key }) => scriptInboxKey(key) === inboxKey)?.binding
  if (!binding) return
  const placement = { mode: 'dedicated' } as const
  await attempt(state, store.openPane({ binding, placement, reuse: { anyOpenPane: true } }))
}

/** Handles clicks on system notifications: opens the thread, terminal, task or pull request that they are about. */
export function followNotificationClicks(state: AppState, store: Opener): void {
  // Without a backend no handler is registered.
  if (!hasBackend()) return
  getActivePlatformAdapter().notification.onClick(async target => {
    // The target's shape isn't guaranteed. Anything but a plain record becomes an empty one, so
    // every check below fails and the click does nothing.
    const asked = isPlainRecord(target) ? target : {}
    const { inboxKey, occurrence, projectId, pullRequest, repoFullName, requestId, taskId } = asked
    const { automationId, executionId } = asked
    if (typeof automationId === 'string' && typeof executionId === 'string') {
      await attempt(state, openAutomationRun(state, store, automationId, executionId))
      return
    }
    // Tasks and pull requests both carry a `projectId`, so the other fields decide between them.
    if (typeof projectId === 'string' && typeof taskId === 'string') {
      await attempt(state, store.openTaskPane(projectId, taskId))
      return
    }
    if (
      typeof projectId === 'string' &&
      typeof pullRequest === 'number' &&
      typeof repoFullName === 'string'
    ) {
      // Loaded on demand, when a pull request's notification is clicked.
      const { openPullRequestPaneFromGitSurface } = await import('../pull-requests/link-routing.ts')
      await attempt(state, openPullRequestPaneFromGitSurface(projectId, pullRequest, repoFullName))
      return
    }
    if (typeof inboxKey !== 'string') return
    const item = {
      inboxKey,
      ...(typeof occurrence === 'string' && { occurrence }),
      ...(typeof requestId === 'string' && { requestId }),
    }
    // The first of the two that accepts the item ends the handling. If no notifier is set, the
    // code goes on to the thread or terminal.
    if (requestReveal(item) || getInboxNotifier(state)?.open(item)) return
    const threadId = threadIdOfInboxKey(inboxKey)
    if (!threadId) return openTerminal(state, store, inboxKey)
    const entry = resolveAiThreadEntry(state, threadId)
    if (!entry) return
    // A request's item is asked for before the thread opens. Without a request id, the last turn
    // is revealed instead, which has to wait until the opened pane's id is known.
    if (typeof requestId === 'string') requestThreadItemFocus(state, threadId, requestId)
    const shown = await store.openAiThreadFromHistory(entry)
    if (shown && typeof requestId !== 'string') requestPaneReveal(state, shown.paneId, 'lastTurn')
  })
}

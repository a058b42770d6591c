import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { findTab } from '@/model/workspace/tabs/tab-lookup.ts'
import { invokeBackend, useToastQueue } from '@/platform/backend-bridge.ts'
import { attempt } from '../app/attempt.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'
import type { StoreArea } from '../app/store-area.ts'
import { createUndoToastManager } from '../app/undo-toasts.ts'
import { createNotificationDispatcher } from '../inbox/notification-dispatcher.ts'
import { showSystemNotification } from '../inbox/system-notifications.ts'
import { createAutomationChanges } from './automation-changes.ts'
import { type AutomationCommands, createAutomationCommands } from './automation-commands.ts'
import { type AutomationRuns, createAutomationRuns } from './automation-runs.ts'
import { openAutomationRun } from './open-run.ts'
import { answerAutomationAction } from './page-actions.ts'

export interface AutomationsOperations extends AutomationCommands, AutomationRuns {}

type Others = Parameters<typeof createAutomationCommands>[1] & Parameters<typeof answerAutomationAction>[1]

export function createAutomationsArea(state: AppState, store: Others): StoreArea<AutomationsOperations> {
  const runs = createAutomationRuns(state)
  const changes = createAutomationChanges(state)
  const showUndoToast = createUndoToastManager(state, useToastQueue)
  /** Tells if an automation's pane is in the active tab, where the person sees the result of its run. */
  const isInView = (automationId: string) =>
    listLayoutPanes(findTab(state, state.activeTabId)?.root ?? null).some(
      ({ binding }) => binding?.kind === 'automation' && binding.automationId === automationId,
    )
  async function loadNotifications(): Promise<void> {
    const isCurrent = createStaleResultGuard(state)
    const found = await invokeBackend('list_automation_notifications', null)
    if (isCurrent()) state.automationNotifications = found
  }
  return {
    operations: { ...createAutomationCommands(state, store, changes, showUndoToast), ...runs.operations },
    events: {
      'automation:execution:started': runs.noteStarted,
      'automation:execution:finished': runs.noteFinished,
      'automation:debug:run-updated': ({ run }) => runs.accept(run),
      'automation:action:request': request => answerAutomationAction(request, store),
      'automation:notifications:changed'({ notifications }) {
        state.automationNotifications = notifications
      },
      async 'automation:notification'({ automationId, chainId, executionId, title, body, urgency, isState }) {
        const isAway = !createNotificationDispatcher(state).isAppForegrounded()
        const isShown =
          isAway &&
          (await showSystemNotification(title, body, { urgency, target: { automationId, executionId } }))
        // A notification that asks a question is also shown as a toast, because only the toast has buttons for the answer.
        if (isShown && !chainId) return
        if (!isAway && isState && isInView(automationId)) return
        const open = () => void attempt(state, openAutomationRun(state, store, automationId, executionId))
        const goOn = () => void runs.operations.continueAutomationChain(chainId!)
        useToastQueue().add({
          // The toast stays until it is dismissed, unless its urgency is low. The id lets a repeated notification replace the
          // previous one.
          id: `automation-news:${chainId ?? `${title}\n${body}`}`,
          ...(urgency !== 'low' && { duration: 0 }),
          title,
          description: body || undefined,
          icon: 'i-lucide-bell',
          actions: [
            ...(chainId ? [{ label: 'Go on', onClick: goOn }] : []),
            { label: 'Open', color: 'neutral', variant: 'soft', onClick: open },
          ],
        })
      },
    },
    // The backend starts no automations until a window reports that it's ready.
    loads: {
      load: [changes.storeUnsent],
      refresh: [
        () => invokeBackend('notify_automation_frontend_ready', null).catch(() => {}),
        () => runs.refreshRunningAutomationExecutions().catch(() => {}),
        () => loadNotifications().catch(() => {}),
      ],
    },
  }
}

import type { AppState } from '@/model/app/app-state.ts'
import { invokeBackend, useToastQueue } from '@/platform/backend-bridge.ts'
import type { StoreArea } from '../app/store-area.ts'
import { createUndoToastManager } from '../app/undo-toasts.ts'
import { createNotificationDispatcher } from '../inbox/notification-dispatcher.ts'
import { showSystemNotification } from '../inbox/system-notifications.ts'
import { createAutomationChanges } from './automation-changes.ts'
import { type AutomationCommands, createAutomationCommands } from './automation-commands.ts'
import { type AutomationRuns, createAutomationRuns } from './automation-runs.ts'
import { answerAutomationAction } from './page-actions.ts'

export interface AutomationsOperations extends AutomationCommands, AutomationRuns {}

type Others = Parameters<typeof createAutomationCommands>[1] & Parameters<typeof answerAutomationAction>[1]

export function createAutomationsArea(state: AppState, store: Others): StoreArea<AutomationsOperations> {
  const runs = createAutomationRuns(state)
  const changes = createAutomationChanges(state)
  const showUndoToast = createUndoToastManager(state, useToastQueue)
  return {
    operations: { ...createAutomationCommands(state, store, changes, showUndoToast), ...runs.operations },
    events: {
      'automation:execution:started': runs.noteStarted,
      'automation:execution:finished': runs.noteFinished,
      'automation:debug:run-updated': ({ run }) => runs.accept(run),
      'automation:action:request': request => answerAutomationAction(request, store),
      async 'automation:notification'({ automationId, chainId, title, body, urgency }) {
        const isAway = !createNotificationDispatcher(state).isAppForegrounded()
        const isShown = isAway && (await showSystemNotification(title, body, { urgency }))
        // A notification that asks a question is also shown as a toast, because only the toast has buttons for the answer.
        if (isShown && !chainId) return
        const open = () => store.openAutomationPaneInDedicatedTab(automationId!)
        const goOn = () => void runs.operations.continueAutomationChain(chainId!)
        useToastQueue().add({
          // The toast stays until it is dismissed, unless its urgency is low. The id lets a repeated notification replace the
          // previous one.
          id: `automation-news:${chainId ?? title}`,
          ...(urgency !== 'low' && { duration: 0 }),
          title,
          description: body || undefined,
          icon: 'i-lucide-bell',
          ...(automationId && {
            actions: [
              ...(chainId ? [{ label: 'Go on', onClick: goOn }] : []),
              { label: 'Open', color: 'neutral' as const, variant: 'soft' as const, onClick: open },
            ],
          }),
        })
      },
    },
    // The backend starts no automations until a window reports that it's ready.
    loads: {
      load: [changes.storeUnsent],
      refresh: [
        () => invokeBackend('notify_automation_frontend_ready', null).catch(() => {}),
        () => runs.refreshRunningAutomationExecutions().catch(() => {}),
      ],
    },
  }
}

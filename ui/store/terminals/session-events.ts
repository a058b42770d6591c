/*
 * Turns the backend's session events into changes of the shared app state. Registration links a
 * session id to its runtime key. The handlers for status, command exit and session exit look that
 * key up, drop the event if there is none, update the runtime entry, and then rewrite the panes of
 * the session through `changePanes`. Both kinds of exit are also passed on to the notifications,
 * while shell integration events only go to the pane event bus.
 */
import type { TerminalPaneState, TerminalsEvents } from '@shared/contract/terminals.ts'
import { deriveDisplayStatus, deriveHealthState } from '@shared/terminals/terminal-status.ts'
import { markRaw } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { ensureScriptRuntimeEntry, normalizeSessionStatus } from '@/model/terminals/script-status.ts'
import { resolveSessionRuntimeKey, writeTerminalPaneStatus } from '@/model/terminals/session-runtimes.ts'
import type { NotificationDispatcher } from '../inbox/notification-dispatcher.ts'
import { usePaneEventBus } from '../workspace/panes/pane-event-bus.ts'

type Handler<N extends keyof TerminalsEvents> = (event: TerminalsEvents[N]) => void
export interface SessionEvents {
  handleSessionRegistered: Handler<'session:registered'>
  handleSessionStatus: Handler<'session:status'>
  handleSessionCommandExit: Handler<'session:command-exit'>
  handleSessionExit: Handler<'session:exit'>
  handleSessionShellIntegration: Handler<'session:shell-integration'>
}

export function createSessionEvents(state: AppState, notifications: NotificationDispatcher): SessionEvents {
  const bus = usePaneEventBus()

  // Merges the change into a copy of each pane of the session, since several panes can show the
  // same one. The display status is derived from the merged fields, not from the old ones.
  function changePanes(
    sessionId: string,
    change: (pane: TerminalPaneState) => Partial<TerminalPaneState>,
  ): void {
    for (const [paneId, pane] of Object.entries(state.terminalPanes)) {
      if (pane.sessionId !== sessionId) continue
      const next = { ...pane, ...change(pane) }
      const kind = next.accessKind === 'shell' ? 'shell' : 'command'
      const { status, lastExitSuccess, exitCode } = next
      const previous = pane.displayStatus
      next.displayStatus = deriveDisplayStatus(kind, status, lastExitSuccess, { previous, exitCode })
      // Stored panes are raw, so Vue only notices when the whole object is replaced.
      state.terminalPanes[paneId] = markRaw(next)
      writeTerminalPaneStatus(state, next.key, next.displayStatus)
    }
  }
  // The new status can be passed in, because during a status event `pane` still holds the old one:
  // a change from 'idle' to 'running' would otherwise give false.
  const isWritable = (pane: TerminalPaneState, status = pane.status) =>
    status === 'running' && pane.health.state !== 'error'

  return {
    handleSessionRegistered({ session: { id, status, spec } }) {
      // Clears the result of the previous run, which would otherwise remain in the entry of the
      // new session.
      Object.assign(ensureScriptRuntimeEntry(state, spec.key), {
        sessionId: id,
        sessionKind: spec.kind === 'customScript' ? 'command' : spec.kind,
        status: normalizeSessionStatus(status),
        exitCode: null,
        lastExitSuccess: null,
      })
      state.sessionScriptMap[id] = spec.key
    },
    handleSessionStatus({ sessionId, status: told }) {
      const key = resolveSessionRuntimeKey(state, sessionId)
      if (key === null) return
      const status = normalizeSessionStatus(told)
      ensureScriptRuntimeEntry(state, key).status = status
      changePanes(sessionId, pane => ({
        status,
        health: {
          ...pane.health,
          state: deriveHealthState(status, pane.health.state),
          writable: isWritable(pane, status),
        },
      }))
    },
    handleSessionCommandExit(exit) {
      const { sessionId, code, success } = exit
      const key = resolveSessionRuntimeKey(state, sessionId)
      if (key === null) return
      const result = { exitCode: code, lastExitSuccess: success }
      Object.assign(ensureScriptRuntimeEntry(state, key), result)
      // The status stays as it is: in a shell, a command can end while the session runs on.
      changePanes(sessionId, pane => ({
        ...result,
        health: {
          ...pane.health,
          state: pane.status === 'running' ? 'ready' : pane.health.state,
          writable: isWritable(pane),
        },
      }))
      void notifications.notifyShellCommandExit(exit, key)
    },
    handleSessionExit(exit) {
      const { sessionId, code, success } = exit
      const key = resolveSessionRuntimeKey(state, sessionId)
      if (key === null) return
      const result = { status: 'exited', exitCode: code, lastExitSuccess: success } as const
      const entry = Object.assign(ensureScriptRuntimeEntry(state, key), result)
      const kind = entry.sessionKind === 'shell' ? 'shell' : 'command'
      // Written by key, so that the status is also updated if no pane shows the session.
      // `changePanes` would write nothing then.
      writeTerminalPaneStatus(state, key, deriveDisplayStatus(kind, 'exited', success, { exitCode: code }))
      changePanes(sessionId, pane => ({
        ...result,
        health: { ...pane.health, state: 'exited', writable: false },
      }))
      void notifications.notifySessionExit(exit, key)
    },
    handleSessionShellIntegration({ sessionId, kind, value }) {
      const key = resolveSessionRuntimeKey(state, sessionId)
      if (key !== null) bus.dispatch(key, { kind, value })
    },
  }
}

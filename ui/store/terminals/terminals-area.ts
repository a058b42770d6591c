/*
 * Combines the terminal slices into one store area: their functions become the area's operations,
 * and backend events are routed to the handlers that update the state. The session slice builds on
 * the pane status slice, so both work with the same instance. Session events have their own
 * handlers, which also get the notification dispatcher. The load list fetches pane statuses,
 * terminal histories and tunnels, and the last two tolerate a backend that refuses terminals.
 */
import { toErrorMessage } from '@shared/errors.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { onAppStateReset } from '../app/state-reset.ts'
import type { StoreArea } from '../app/store-area.ts'
import type { NotificationDispatcher } from '../inbox/notification-dispatcher.ts'
import { forgetCommandHistory } from './command-history.ts'
import { createKillPortSlice, type KillPortSlice } from './kill-port-slice.ts'
import { createPaneStatusesSlice, type PaneStatusesSlice } from './pane-statuses-slice.ts'
import { createSessionEvents } from './session-events.ts'
import { createTerminalSessionsSlice, type TerminalSessionsSlice } from './terminal-sessions-slice.ts'
import { createTunnelsSlice, type TunnelsSlice } from './tunnels-slice.ts'

export interface TerminalsOperations
  extends KillPortSlice, PaneStatusesSlice, TerminalSessionsSlice, TunnelsSlice {}

/** Ignores the error if this device may not use terminals. The backend then refuses these requests, which is expected. */
function allowNoTerminals(error: unknown): void {
  // The refusal is recognised by its message text, so a change to that wording would make the
  // loads reject. Other errors are thrown again and still reach whoever runs the load.
  if (!toErrorMessage(error).includes('Remote terminals and scripts are both disabled')) throw error
}

export function createTerminalsArea(
  state: AppState,
  notifications: NotificationDispatcher,
): StoreArea<TerminalsOperations> {
  const statuses = createPaneStatusesSlice(state)
  // Needs the pane statuses slice, so that one must be created first.
  const sessions = createTerminalSessionsSlice(state, statuses)
  const tunnels = createTunnelsSlice(state)
  const sessionEvents = createSessionEvents(state, notifications)
  // The same function also handles the history event below, so a reset and a changed history have
  // the same effect here.
  onAppStateReset(state, forgetCommandHistory, { detached: true })
  return {
    operations: { ...createKillPortSlice(state), ...statuses, ...sessions, ...tunnels },
    events: {
      'session:registered': sessionEvents.handleSessionRegistered,
      'session:status': sessionEvents.handleSessionStatus,
      'session:command-exit': sessionEvents.handleSessionCommandExit,
      'session:exit': sessionEvents.handleSessionExit,
      'session:shell-integration': sessionEvents.handleSessionShellIntegration,
      'cloudflare-tunnel:changed': tunnels.handleCloudflareTunnelChanged,
      'terminal-command-history:changed': forgetCommandHistory,
      'terminal:state': sessions.handleTerminalState,
      'pane-status:changed': statuses.handlePaneStatusChanged,
    },
    loads: {
      load: [
        statuses.loadPaneStatuses,
        () => sessions.loadTerminalHistories().catch(allowNoTerminals),
        () => tunnels.loadCloudflareTunnels().catch(allowNoTerminals),
      ],
    },
    markLiveWorkLost: sessions.markBackendRuntimesLost,
  }
}

import type { EventName, EventPayload } from '@shared/contract/index.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { subscribeBackendEvent } from '@/platform/backend-bridge.ts'
import type { SettingsSlice } from '../settings/settings-slice.ts'
import type { PaneStatusesSlice } from '../terminals/pane-statuses-slice.ts'
import type { TerminalSessionsSlice } from '../terminals/terminal-sessions-slice.ts'

type Handlers = SettingsSlice & PaneStatusesSlice & TerminalSessionsSlice

/** Which event reaches which operation; a feature adds its line. */
export function wireBackendEvents(state: AppState, slices: Handlers): void {
  const on = <N extends EventName>(event: N, handle: (payload: EventPayload<N>) => void) =>
    void subscribeBackendEvent(event, handle)

  on('settings:changed', settings =>
    slices.applyCommittedSettings(settings, { recordHistory: state.settingsHydrated }),
  )
  on('terminal:state', slices.handleTerminalState)
  on('pane-status:changed', slices.handlePaneStatusChanged)
}

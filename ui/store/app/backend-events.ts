import type { EventName, EventPayload } from '@shared/contract/index.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { subscribeBackendEvent } from '@/platform/backend-bridge.ts'
import type { SettingsSlice } from '../settings/settings-slice.ts'

/** Which event reaches which operation; a feature adds its line. */
export function wireBackendEvents(state: AppState, slices: SettingsSlice): void {
  const on = <N extends EventName>(event: N, handle: (payload: EventPayload<N>) => void) =>
    void subscribeBackendEvent(event, handle)

  on('settings:changed', settings =>
    slices.applyCommittedSettings(settings, { recordHistory: state.settingsHydrated }),
  )
}

import type { StoredUiState } from '@shared/contract/app.ts'
import { watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { buildUiState, restoreUiState } from '@/model/app/ui-state.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { recordError } from './app-log.ts'

const SAVE_DELAY_MS = 150

export interface UiStateSlice {
  restorePersistedState: (stored: StoredUiState) => void
  /** Saves at once what is still waiting to be saved. */
  flushUiState: () => void
}

/** Saves how the person has arranged the window shortly after each change, and brings it back. */
export function createUiStateSlice(state: AppState): UiStateSlice {
  let timer: ReturnType<typeof setTimeout> | undefined
  let stored = ''

  function flushUiState(): void {
    clearTimeout(timer)
    timer = undefined
    if (!state.ready || !hasBackend()) return
    const record = buildUiState(state)
    const text = JSON.stringify(record)
    if (text === stored) return
    stored = text
    invokeBackend('save_ui_state', record).catch(error => {
      stored = ''
      recordError(state, 'workspace', error)
    })
  }
  watch(
    () => state.ready && buildUiState(state),
    () => {
      timer ??= setTimeout(flushUiState, SAVE_DELAY_MS)
    },
    { deep: true },
  )
  if (typeof window !== 'undefined') window.addEventListener('pagehide', flushUiState)

  return {
    flushUiState,
    restorePersistedState(record) {
      restoreUiState(state, record)
      stored = JSON.stringify(buildUiState(state))
    },
  }
}

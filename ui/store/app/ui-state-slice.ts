import type { StoredUiState } from '@shared/contract/app.ts'
import { watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { buildUiState, dropUnchangedEntries, restoreUiState } from '@/model/app/ui-state.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { recordError } from './app-log.ts'
import { createRetryLadder } from './retry-ladder.ts'
import { onAppStateReset } from './state-reset.ts'

const SAVE_DELAY_MS = 150

export interface UiStateSlice {
  restorePersistedState: (stored: StoredUiState, projectIds: ReadonlySet<string>) => void
  /** Saves at once what is still waiting to be saved. */
  flushUiState: () => void
}

/** Saves how the person has arranged the window shortly after each change, and brings it back. */
export function createUiStateSlice(state: AppState): UiStateSlice {
  let timer: ReturnType<typeof setTimeout> | undefined
  let stored = ''
  let isFailing = false
  const retry = createRetryLadder(flushUiState)
  onAppStateReset(state, retry.succeeded, { detached: true })

  async function save(record: StoredUiState, text: string): Promise<void> {
    const drafts = { ...state.git.commitMessageDrafts }
    stored = text
    try {
      const reply = await invokeBackend('save_ui_state', record)
      const kept = reply?.workspace?.gitCommitMessageDrafts
      if (kept) dropUnchangedEntries(state.git.commitMessageDrafts, drafts, kept)
      // A newer one may have failed meanwhile.
      if (stored !== text) return
      isFailing = false
      retry.succeeded()
    } catch (error) {
      if (stored === text) stored = ''
      // A backend that went away is told of elsewhere, and everything is saved when it is back.
      if (!hasBackend()) return
      if (!isFailing) recordError(state, 'workspace', error)
      isFailing = true
      retry.schedule()
    }
  }
  function flushUiState(): void {
    clearTimeout(timer)
    if (!state.ready || !hasBackend()) return
    const record = buildUiState(state)
    const text = JSON.stringify(record)
    if (text !== stored) void save(record, text)
  }
  watch(
    () => state.ready && buildUiState(state),
    () => {
      clearTimeout(timer)
      timer = setTimeout(flushUiState, SAVE_DELAY_MS)
    },
    { deep: true },
  )
  if (typeof window !== 'undefined') window.addEventListener('pagehide', flushUiState)

  return {
    flushUiState,
    restorePersistedState(record, projectIds) {
      restoreUiState(state, record, projectIds)
      stored = JSON.stringify(buildUiState(state))
    },
  }
}

import type { StoredUiState } from '@shared/contract/app.ts'
import { computed, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { buildUiState, dropUnchangedEntries, restoreUiState } from '@/model/app/ui-state.ts'
import { capTriage } from '@/model/inbox/triage-state.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { recordError } from './app-log.ts'
import { computedEach } from './computed-each.ts'
import { useLayoutMode } from './layout-mode.ts'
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
  const listText = (records: readonly object[]) => `[${records.map(textOf).join()}]`
  const textOf = computedEach((record: object) => JSON.stringify(record))
  const { isDesktop } = useLayoutMode()
  /**
   * A page that shows no inbox would put an old one back. It is long and changes with every key pressed there, so it is
   * written only when all is stored.
   */
  const inbox = computed(() =>
    state.inbox && isDesktop.value ? `"inbox":${JSON.stringify(capTriage(state.inbox))},` : '',
  )
  /** Tabs are most of it and seldom change, so each is written anew only when it has. */
  const current = computed(() => {
    const { workspace, explorer } = buildUiState(state)
    const { tabs, recentlyClosedWorkspaces, ...rest } = workspace
    return `"tabs":${listText(tabs)},"recentlyClosedWorkspaces":${listText(recentlyClosedWorkspaces)},${JSON.stringify(rest).slice(1)},"explorer":${JSON.stringify(explorer)}}`
  })
  const writeAll = () => `{"workspace":{${inbox.value}${current.value}`
  onAppStateReset(state, retry.succeeded, { detached: true })

  async function save(text: string): Promise<void> {
    const drafts = { ...state.git.commitMessageDrafts }
    stored = text
    try {
      const reply = await invokeBackend('save_ui_state', JSON.parse(text) as StoredUiState)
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
    const text = writeAll()
    if (text !== stored) void save(text)
  }
  watch(
    () => [state.ready && current.value, state.inbox, isDesktop.value],
    () => {
      clearTimeout(timer)
      timer = setTimeout(flushUiState, SAVE_DELAY_MS)
    },
  )
  if (typeof window !== 'undefined') window.addEventListener('pagehide', flushUiState)

  return {
    flushUiState,
    restorePersistedState(record, projectIds) {
      restoreUiState(state, record, projectIds)
      stored = writeAll()
    },
  }
}

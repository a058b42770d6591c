import type { StoredUiState, UiStateSave } from '@shared/contract/app.ts'
import { useDebounceFn } from '@vueuse/core'
import { computed, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { buildUiState, dropUnchangedEntries, restoreUiState } from '@/model/app/ui-state.ts'
import { capTriage } from '@/model/inbox/triage-state.ts'
import { hasBackend, hasBackendCapability, invokeBackend } from '@/platform/backend-bridge.ts'
import { recordError } from './app-log.ts'
import { computedEach } from './computed-each.ts'
import { useLayoutMode } from './layout-mode.ts'
import { createRetryLadder } from './retry-ladder.ts'
import { onAppStateReset } from './state-reset.ts'
import { noteWordsAtRisk } from './words-at-risk.ts'

const SAVE_DELAY_MS = 150
/** While the user types without a pause, the text is still saved this often, in milliseconds. A crash then loses little. */
const LONGEST_UNSAVED_MS = 1000

export interface UiStateSlice {
  restorePersistedState: (stored: StoredUiState, projectIds: ReadonlySet<string>) => void
  flushUiState: () => void
}

interface ArrangementText {
  tabs: readonly (readonly [id: string, text: string])[]
  /** JSON of the workspace's other fields, without the surrounding braces. */
  workspace: string
  explorer: string
}
const isSame = (one: ArrangementText, other: ArrangementText) =>
  one.workspace === other.workspace &&
  one.explorer === other.explorer &&
  one.tabs.length === other.tabs.length &&
  one.tabs.every(([id, text], index) => id === other.tabs[index]![0] && text === other.tabs[index]![1])

export function createUiStateSlice(state: AppState): UiStateSlice {
  /** The arrangement as it was last saved, or is being saved now. Null after a failure. */
  let stored: { text: ArrangementText; inbox: string; stamp?: string } | null = null
  let isFailing = false
  const page = crypto.randomUUID()
  let saves = 0
  const retry = createRetryLadder(flushUiState)
  const textOf = computedEach((record: object) => JSON.stringify(record))
  const { isDesktop } = useLayoutMode()
  /**
   * JSON of the inbox. Empty on pages without an inbox, which would otherwise save an old one. It is long and changes at each key
   * press, so it is only serialised for a save, apart from the rest.
   */
  const inbox = computed(() =>
    state.inbox && isDesktop.value ? `"inbox":${JSON.stringify(capTriage(state.inbox))},` : '',
  )
  /**
   * JSON of the tabs and the rest of the arrangement. Tabs are the largest part and rarely change, so each one is only serialised
   * after a change.
   */
  const current = computed<ArrangementText>(before => {
    const { workspace, explorer } = buildUiState(state)
    const { tabs, recentlyClosedWorkspaces: closed, ...rest } = workspace
    const next = {
      tabs: tabs.map(tab => [tab.id, textOf(tab)] as const),
      workspace: `"recentlyClosedWorkspaces":[${closed.map(textOf).join()}],${JSON.stringify(rest).slice(1, -1)}`,
      explorer: JSON.stringify(explorer),
    }
    return before && isSame(before, next) ? before : next
  })
  onAppStateReset(state, retry.succeeded, { detached: true })
  noteWordsAtRisk(() =>
    isFailing && Object.values(state.git.commitMessageDrafts).some(text => text.trim())
      ? 'Commit message'
      : null,
  )

  function writeSave(next: NonNullable<typeof stored>, since: typeof stored): UiStateSave {
    const known = new Map(since?.text.tabs)
    const tabs = next.text.tabs.map(([id, text]) => (known.get(id) === text ? JSON.stringify(id) : text))
    const workspace = `{${next.inbox}"tabs":[${tabs.join()}],${next.text.workspace}}`
    const explorer = since?.text.explorer === next.text.explorer ? undefined : next.text.explorer
    return {
      workspace: JSON.parse(workspace) as UiStateSave['workspace'],
      ...(explorer && { explorer: JSON.parse(explorer) as UiStateSave['explorer'] }),
      ...(next.stamp && { stamp: next.stamp }),
      ...(since && { since: since.stamp }),
    }
  }
  async function save(text: ArrangementText, isWhole: boolean): Promise<void> {
    const drafts = { ...state.git.commitMessageDrafts }
    const before = !isWhole && stored?.stamp ? stored : null
    const stamp = hasBackendCapability('ui-state-changes-v1') ? `${page}:${++saves}` : undefined
    const next = { text, inbox: inbox.value, stamp }
    stored = next
    try {
      const reply = await invokeBackend('save_ui_state', writeSave(next, stamp ? before : null))
      if (reply && 'needsAll' in reply) {
        // If a newer save is running, it gets the same reply and sends everything itself.
        if (stored === next) await save(text, true)
        return
      }
      const kept = reply?.workspace?.gitCommitMessageDrafts
      if (kept) dropUnchangedEntries(state.git.commitMessageDrafts, drafts, kept)
      // If a newer save was started meanwhile, it decides about success or failure.
      if (stored !== next) return
      isFailing = false
      retry.succeeded()
    } catch (error) {
      if (stored === next) stored = null
      // A lost backend is reported elsewhere, and everything is saved after the reconnection.
      if (!hasBackend()) return
      if (!isFailing) recordError(state, 'workspace', error)
      isFailing = true
      retry.schedule()
    }
  }
  function flush(isWhole: boolean): void {
    if (!state.ready || !hasBackend()) return
    const { value: text } = current
    if (!stored || !isSame(text, stored.text) || inbox.value !== stored.inbox) void save(text, isWhole)
  }
  function flushUiState(): void {
    flush(false)
  }
  watch(
    () => [state.ready && current.value, state.inbox, isDesktop.value],
    useDebounceFn(flushUiState, SAVE_DELAY_MS, { maxWait: LONGEST_UNSAVED_MS }),
  )
  // Saves everything, because the backend can't ask a closed page for missing parts.
  if (typeof window !== 'undefined') window.addEventListener('pagehide', () => flush(true))

  return {
    flushUiState,
    restorePersistedState(record, projectIds) {
      restoreUiState(state, record, projectIds)
      stored = { text: current.value, inbox: inbox.value }
    },
  }
}

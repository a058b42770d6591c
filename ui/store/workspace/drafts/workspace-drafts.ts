import { shallowReactive, toRaw, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import {
  type DraftPath,
  isSharedByPanes,
  outlivesPane,
  outlivesWindow,
  type StoredPaneDraft,
} from '@/model/workspace/pane-drafts.ts'
import { findPaneNode, findTab } from '@/model/workspace/tabs/tab-lookup.ts'
import { onAppStateReset } from '../../app/state-reset.ts'

export type { DraftPath }
export interface WorkspaceDraftEntry extends StoredPaneDraft {
  /** Identity of the draft: stays the same from the first input until it is cleared. */
  lifetime: object
}
const MAX_LEFT = 50
export interface WorkspaceDraftCatalog {
  get: (paneId: string, path: DraftPath) => WorkspaceDraftEntry | undefined
  set: (draft: WorkspaceDraftEntry) => void
  delete: (paneId: string, path: DraftPath) => void
  /** Deletes the drafts whose path begins with this one, in all panes. */
  clear: (path: DraftPath) => void
  /**
   * Runs `end` and returns a function that restores all drafts it deleted, unless there is newer text; null if it deleted none.
   */
  clearBy: (end: () => void) => (() => boolean) | null
}

/**
 * Unsent text in panes, kept outside of the components, which unmount. A closed pane's drafts stay while its tab exists, and
 * return with the pane. Drafts about something, such as a comment on a task, also appear in the next pane that shows it. Overlays
 * have a new pane id each time, so their drafts are stored under the pane below.
 */
export function createWorkspaceDrafts(state: AppState): WorkspaceDraftCatalog {
  const drafts = shallowReactive(new Map<string, WorkspaceDraftEntry>())
  /** Drafts of closed panes by subject, the latest last. */
  const left = shallowReactive(new Map<string, WorkspaceDraftEntry>())
  const homes = new Map<string, string>()
  /** Pane below an overlay, by the overlay's pane id. Kept after the overlay is closed or moved to a tab. */
  const keepers = new Map<string, string>()
  function keeperOf(paneId: string): string {
    const known = keepers.get(paneId)
    if (known) return known
    const host = state.paneOverlays.find(({ tab }) => tab.root?.id === paneId)?.hostPaneId
    if (!host) return paneId
    const keeper = keeperOf(host)
    keepers.set(paneId, keeper)
    return keeper
  }
  const idOf = (paneId: string, path: DraftPath) =>
    JSON.stringify([isSharedByPanes(path) ? '' : keeperOf(paneId), ...path])
  /** The subject of a terminal's draft is the terminal, not the pane: the next pane that shows it continues the draft. */
  const aboutOf = (path: DraftPath) => JSON.stringify(path[0] === 'terminal-prompt' ? path.slice(0, 3) : path)
  function leave(draft: WorkspaceDraftEntry): void {
    const about = aboutOf(draft.path)
    left.delete(about)
    left.set(about, draft)
    if (left.size > MAX_LEFT) left.delete(left.keys().next().value!)
  }
  const hasWriter = (keeper: string) =>
    [...keepers].some(([paneId, pane]) => pane === keeper && findPaneNode(state, paneId))

  function forgetClosed(): void {
    for (const [id, draft] of drafts) {
      const { paneId } = draft
      const shown = findPaneNode(state, paneId)
      if (shown) homes.set(paneId, shown.tab.id)
      // A closed pane's draft is kept for the next pane with this subject.
      else if (!hasWriter(paneId) && (outlivesPane(draft) || !findTab(state, homes.get(paneId) ?? ''))) {
        // Stored first, so that watchers never see the draft as deleted.
        if (outlivesPane(draft)) leave(draft)
        drafts.delete(id)
      }
    }
  }
  watch(() => [state.tabs, state.glances, state.paneOverlays, state.inboxPreview], forgetClosed, { deep: 3 })
  function forgetAll(): void {
    drafts.clear()
    left.clear()
  }
  onAppStateReset(state, forgetAll, { detached: true })
  watch(
    () => state.ready,
    ready => {
      if (!ready) return
      for (const draft of state.paneDrafts)
        drafts.set(idOf(draft.paneId, draft.path), { ...toRaw(draft), lifetime: {} })
      // Some drafts belong to panes that were closed before the window was.
      forgetClosed()
    },
    { immediate: true, flush: 'sync' },
  )
  watch(
    () => [...left.values(), ...drafts.values()].filter(outlivesWindow),
    written => {
      if (state.ready) state.paneDrafts = written.map(({ paneId, path, value }) => ({ paneId, path, value }))
    },
  )

  return {
    get: (paneId, path) => drafts.get(idOf(paneId, path)) ?? left.get(aboutOf(path)),
    set(draft) {
      const paneId = keeperOf(draft.paneId)
      const home = findPaneNode(state, paneId)?.tab.id
      if (home) homes.set(paneId, home)
      drafts.set(idOf(paneId, draft.path), { ...draft, paneId })
      left.delete(aboutOf(draft.path))
    },
    delete(paneId, path) {
      drafts.delete(idOf(paneId, path))
      left.delete(aboutOf(path))
    },
    clear(path) {
      for (const known of [drafts, left])
        for (const [id, draft] of known)
          if (path.every((part, index) => draft.path[index] === part)) known.delete(id)
    },
    clearBy(end) {
      const before = [drafts, left].map(known => [known, [...known]] as const)
      end()
      const cleared = before.flatMap(([known, entries]) =>
        entries.flatMap(([id, draft]) => (known.has(id) ? [] : { known, id, draft })),
      )
      if (!cleared.length) return null
      return () => {
        const isFree = cleared.every(({ known, id, draft }) => (known.get(id) ?? draft).value === draft.value)
        if (isFree) for (const { known, id, draft } of cleared) known.set(id, draft)
        return isFree
      }
    },
  }
}

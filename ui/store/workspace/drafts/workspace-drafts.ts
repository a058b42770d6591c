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
  /** Identifies the draft: the same object from the first input until the draft is cleared. */
  lifetime: object
}
const MAX_LEFT = 50
export interface WorkspaceDraftCatalog {
  get: (paneId: string, path: DraftPath) => WorkspaceDraftEntry | undefined
  set: (draft: WorkspaceDraftEntry) => void
  delete: (paneId: string, path: DraftPath) => void
  /**
   * Deletes unsent texts in all panes. `path` may name a single text, or for example a task, whose texts are then all deleted.
   */
  clear: (path: DraftPath) => void
  /**
   * Runs `end`, which may delete drafts. Returns a function that restores them, except where there is newer text. Null if no
   * draft was deleted.
   */
  clearBy: (end: () => void) => (() => boolean) | null
}

/**
 * Keeps unsent text of panes, which would be lost when their components unmount. If a pane is closed, its drafts stay as long as
 * its tab, and return with the pane. A draft about something, such as a comment on a task, also appears in the next pane that
 * shows the task. A pane that is shown above another one gets a new id each time, so its drafts are stored under the pane below.
 */
export function createWorkspaceDrafts(state: AppState): WorkspaceDraftCatalog {
  const drafts = shallowReactive(new Map<string, WorkspaceDraftEntry>())
  /** Drafts of closed panes, by what they are about. The latest is last. */
  const left = shallowReactive(new Map<string, WorkspaceDraftEntry>())
  const homes = new Map<string, string>()
  /**
   * For a pane that was shown above another one, the id of the pane below. Kept after the upper pane is closed or moved to a tab.
   */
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
  /**
   * Returns what the draft is about. A terminal's draft belongs to the terminal: the next pane that shows it continues the draft.
   */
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
      // The pane was closed. Its draft is kept for the next pane about the same thing.
      else if (!hasWriter(paneId) && (outlivesPane(draft) || !findTab(state, homes.get(paneId) ?? ''))) {
        // Stored in `left` before it is deleted here, so that watchers never miss it.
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
      // Stored drafts may belong to panes that were closed before the window was.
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

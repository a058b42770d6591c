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
  /** The same from the first writing to the clearing. */
  lifetime: object
}
const MAX_LEFT = 50
export interface WorkspaceDraftCatalog {
  get: (paneId: string, path: DraftPath) => WorkspaceDraftEntry | undefined
  set: (draft: WorkspaceDraftEntry) => void
  delete: (paneId: string, path: DraftPath) => void
  /** Forgets the drafts whose path begins so, in all panes. */
  clear: (path: DraftPath) => void
  /**
   * Ends an edit. The answer brings back all drafts that went with it, unless other words stand there by then; it is null if
   * none did.
   */
  clearBy: (end: () => void) => (() => boolean) | null
}

/**
 * What people are writing in panes. It outlives the components, which come and go. A pane that moves takes its drafts along,
 * and one that was closed finds them again when it comes back while its tab is still there. What was said about something, such
 * as a task, is there again in the next pane that shows it. What lies over a pane writes into
 * that pane: it is another pane each time it is opened, yet goes on with what was left half-written there.
 */
export function createWorkspaceDrafts(state: AppState): WorkspaceDraftCatalog {
  const drafts = shallowReactive(new Map<string, WorkspaceDraftEntry>())
  /** Of panes that are gone, by what they are about; the latest last. */
  const left = shallowReactive(new Map<string, WorkspaceDraftEntry>())
  const homes = new Map<string, string>()
  /** The panes that lay over others, with the pane beneath; known also after they are gone or got a tab of their own. */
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
  /** A command is about its terminal, which runs on and is the same in the next pane that shows it. */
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
      // The next pane about the same goes on with it, and so does this one when it comes back.
      else if (!hasWriter(paneId) && (outlivesPane(draft) || !findTab(state, homes.get(paneId) ?? ''))) {
        // First, as it must never seem cleared to who follows it.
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
      // Some were left by panes that were closed before the window was.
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

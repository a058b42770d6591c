/*
 * Keeps fold changes in a map for a short time and then writes them to the pane's leaf through
 * updateLeaf. Until then, reads are answered from the map.
 */
import { onAppStateReset } from '../../app/state-reset.ts'
import { findPaneNode } from '@/model/workspace/tabs/tab-lookup.ts'
import type { PaneViewState } from './pane-view-state.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'

/**
 * Each change starts the wait again: folds at 0 and 200 ms lead to one write at 500 ms.
 */
const WRITE_DELAY_MS = 300

export interface TerminalFoldState {
  getTerminalFoldedBlocks: (paneId: string) => string[]
  setTerminalFoldedBlocks: (paneId: string, blockIds: readonly string[]) => void
}

/**
 * Stores which blocks of a terminal's output are folded. People often fold several, so the layout is only updated after a pause.
 */
export function createTerminalFoldState(
  { state }: Pick<WorkspaceContext, 'state'>,
  { updateLeaf }: Pick<PaneViewState, 'updateLeaf'>,
): TerminalFoldState {
  const pending = new Map<string, { ids: string[]; timer: ReturnType<typeof setTimeout> }>()
  onAppStateReset(
    state,
    () => {
      // A timer that survived the reset would write old folds into the new state.
      for (const { timer } of pending.values()) clearTimeout(timer)
      pending.clear()
    },
    { detached: true },
  )
  return {
    // Returns a copy, so callers can't change the waiting list.
    getTerminalFoldedBlocks: paneId => [
      ...(pending.get(paneId)?.ids ?? findPaneNode(state, paneId)?.leaf.terminalFoldedBlocks ?? []),
    ],
    setTerminalFoldedBlocks(paneId, blockIds) {
      const ids = [...blockIds]
      // For a pane without a waiting change this clears undefined, which does nothing.
      clearTimeout(pending.get(paneId)?.timer)
      const timer = setTimeout(() => {
        pending.delete(paneId)
        updateLeaf(paneId, leaf => ({ ...leaf, terminalFoldedBlocks: ids }))
      }, WRITE_DELAY_MS)
      pending.set(paneId, { ids, timer })
    },
  }
}

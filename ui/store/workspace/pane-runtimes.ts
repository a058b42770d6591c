import type { AppState } from '@/model/app/app-state.ts'
import {
  getPaneRuntimes,
  getRemovedRuntimes,
  type PaneRuntime,
} from '@/model/workspace/pane-runtime-entries.ts'
import { allTabs } from '@/model/workspace/tab-lookup.ts'
import { recordError } from '../app/app-log.ts'
import type { TerminalSessionsSlice } from '../terminals/terminal-sessions-slice.ts'

export interface PaneRuntimeRelease {
  /** Notes what all panes show; the answer gives what has gone since. */
  watchPaneRuntimes: () => () => PaneRuntime[]
  /** Tells the backend of panes that are gone for good, except those that are back by now. */
  queuePaneDetach: (gone: readonly PaneRuntime[]) => void
}

export function createPaneRuntimeRelease(
  state: AppState,
  sessions: Pick<TerminalSessionsSlice, 'detachRemovedPanes'>,
): PaneRuntimeRelease {
  const shown = () => getPaneRuntimes(allTabs(state).map(({ root }) => root))
  return {
    watchPaneRuntimes() {
      const before = shown()
      return () => getRemovedRuntimes(before, shown())
    },
    queuePaneDetach(gone) {
      const now = shown()
      const left = gone.filter(({ paneId, key }) => now.get(paneId) !== key)
      if (left.length)
        sessions.detachRemovedPanes(left).catch(error => recordError(state, 'workspace', error))
    },
  }
}

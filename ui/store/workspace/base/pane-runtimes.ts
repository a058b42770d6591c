import type { AppState } from '@/model/app/app-state.ts'
import {
  getPaneBindingMap,
  getChangedBindings,
  isAiRuntimeKey,
  listUnseenAiKeys,
  type PaneRuntime,
} from '@/model/workspace/panes/pane-runtime-entries.ts'
import { allTabs } from '@/model/workspace/tabs/tab-lookup.ts'
import { recordError } from '../../app/app-log.ts'
import type { SessionLifecycle } from '../../ai/sessions/session-lifecycle.ts'
import type { TerminalSessionsSlice } from '../../terminals/terminal-sessions-slice.ts'

export interface PaneRuntimeRelease {
  /** Records what all panes show. The returned function lists the threads and terminals that are no longer shown since then. */
  snapshotPaneBindings: () => () => PaneRuntime[]
  /**
   * Releases the threads and terminals of closed panes, unless another pane shows them again. Agents and scripts that are running
   * continue.
   */
  queuePaneDetach: (gone: readonly PaneRuntime[]) => void
}

export function createPaneRuntimeRelease(
  state: AppState,
  store: Pick<SessionLifecycle, 'detachAiSessionForClosedPane'> &
    Pick<TerminalSessionsSlice, 'detachRemovedPanes'>,
): PaneRuntimeRelease {
  const shown = () => getPaneBindingMap(allTabs(state).map(({ root }) => root))
  async function detachPaneRuntimes(gone: readonly PaneRuntime[]): Promise<void> {
    const now = shown()
    const released = gone.filter(({ paneId, key }) => now.get(paneId)?.key !== key)
    const terminals = released.filter(({ key }) => !isAiRuntimeKey(key))
    if (terminals.length) await store.detachRemovedPanes(terminals)
    for (const key of listUnseenAiKeys(released, shown())) await store.detachAiSessionForClosedPane(key)
  }
  return {
    snapshotPaneBindings() {
      const before = shown()
      return () => getChangedBindings(before, shown())
    },
    queuePaneDetach(gone) {
      if (gone.length) detachPaneRuntimes(gone).catch(error => recordError(state, 'workspace', error))
    },
  }
}

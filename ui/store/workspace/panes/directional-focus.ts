import { findStackOfPane } from '@shared/workspace/layout-tree.ts'
import { watch } from 'vue'
import { findPaneInDirection, type PaneDirection } from '@/model/workspace/panes/pane-directions.ts'
import { getPreferredPaneId } from '@/model/workspace/tabs/tabs.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'
import type { PaneOperations } from './pane-operations.ts'

const REMEMBERED_PANES = 50

/** Moves the focus from the active pane to a neighbour. Returns false if there is none. */
export interface DirectionalFocus {
  focusPaneInDirection: (direction: PaneDirection) => boolean
  /** Shows the next or previous pane of a stack. After the last pane comes the first. */
  switchStackTab: (direction: 'left' | 'right') => boolean
}

export function createDirectionalFocus(
  { activeTab, focusPane, state }: Pick<WorkspaceContext, 'activeTab' | 'focusPane' | 'state'>,
  { setStackActiveIndex }: Pick<PaneOperations, 'setStackActiveIndex'>,
): DirectionalFocus {
  /** Ids of recently focused panes, the latest first. If two neighbours are equally near, the one focused last is chosen. */
  let recentPanes: string[] = []
  watch(
    () => state.focusedPaneByTab[state.activeTabId],
    paneId => {
      const others = recentPanes.filter(id => id !== paneId)
      if (paneId) recentPanes = [paneId, ...others].slice(0, REMEMBERED_PANES)
    },
    { immediate: true, flush: 'sync' },
  )

  return {
    focusPaneInDirection(direction) {
      const tab = activeTab.value
      if (!tab) return false
      const from = getPreferredPaneId(state, tab)
      const to = findPaneInDirection(tab.root, from, direction, recentPanes)
      if (!to) return false
      focusPane(tab.id, to)
      return true
    },
    switchStackTab(direction) {
      const tab = activeTab.value
      const stack = tab && findStackOfPane(tab.root, getPreferredPaneId(state, tab) ?? '')
      if (!stack) return false
      const count = stack.panes.length
      const step = direction === 'right' ? 1 : count - 1
      setStackActiveIndex(tab.id, stack.id, (stack.activeIndex + step) % count)
      return true
    },
  }
}

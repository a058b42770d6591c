import { findStackOfPane } from '@shared/workspace/layout-tree.ts'
import { watch } from 'vue'
import { findPaneInDirection, type PaneDirection } from '@/model/workspace/panes/pane-directions.ts'
import { getPreferredPaneId } from '@/model/workspace/tabs/tabs.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'
import type { PaneOperations } from './pane-operations.ts'

/** Of many panes nobody remembers more. */
const REMEMBERED_PANES = 50

/** The ways from the pane in use to its neighbours; each answers whether there was one. */
export interface DirectionalFocus {
  focusPaneInDirection: (direction: PaneDirection) => boolean
  /** Beyond the last one comes the first. */
  switchStackTab: (direction: 'left' | 'right') => boolean
}

export function createDirectionalFocus(
  { activeTab, focusPane, state }: Pick<WorkspaceContext, 'activeTab' | 'focusPane' | 'state'>,
  { setStackActiveIndex }: Pick<PaneOperations, 'setStackActiveIndex'>,
): DirectionalFocus {
  /** Where the person was, the last one first: of two panes as near, the keys lead there. */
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

import type { DropdownMenuItem } from '@nuxt/ui'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutStack } from '@shared/workspace/layout-types.ts'
import { computed, type ComputedRef } from 'vue'
import { executePaneAction } from '@/commands/shortcuts/pane-actions.ts'
import { useMenuItems } from '@/components/Common/Keyboard/useMenuItems.ts'
import { buildPaneMenu, buildStackTabMenu } from '@/model/workspace/panes/pane-menu.ts'
import { useVelmora, type Velmora } from '@/store/useVelmora.ts'
import type { PaneScope } from './pane-scope.ts'

/** Where several are called the same, such as “2 panes”, their panes tell them apart. */
function tabsOf({ getPaneTitle, getTabLabel, state }: Velmora) {
  const labels = state.tabs.map(({ id, name }) => getTabLabel(id) ?? name)
  return state.tabs.map(({ id, root }, index) => {
    const label = labels[index]!
    const isTold = labels.indexOf(label) === labels.lastIndexOf(label)
    const panes = isTold ? [] : listLayoutPanes(root).map(pane => getPaneTitle(pane.id))
    return { id, label, description: panes.join(', ') || undefined }
  })
}

/** What can be done with a pane; what it offers itself comes first. */
export function usePaneMenu(
  scope: PaneScope,
  own: () => DropdownMenuItem[],
  { withRename = (): boolean => false } = {},
): ComputedRef<DropdownMenuItem[][]> {
  const store = useVelmora()
  const toMenuItems = useMenuItems()
  return computed(() => {
    const { tabId, paneId, pane, fullscreen, host } = scope
    const groups = buildPaneMenu({
      host,
      fullscreen,
      isEmpty: !pane.binding,
      // A terminal offers it itself.
      canRename: withRename() && pane.binding?.kind !== 'shell',
      tabs: tabsOf(store),
      currentTabId: tabId,
    })
    const items = toMenuItems(groups, action => executePaneAction(store, host, tabId, paneId, action))
    return own().length ? [own(), ...items] : items
  })
}

/** What can be done with each tab of a stack. */
export function usePaneStackMenu(
  scope: () => { tabId: string; stack: LayoutStack; fullscreen: boolean },
): (index: number) => DropdownMenuItem[][] {
  const store = useVelmora()
  const toMenuItems = useMenuItems()
  return index => {
    const { tabId, stack, fullscreen } = scope()
    const groups = buildStackTabMenu({
      index,
      count: stack.panes.length,
      isShown: index === stack.activeIndex,
      fullscreen,
      tabs: tabsOf(store),
      currentTabId: tabId,
    })
    const paneId = stack.panes[index]!.id
    return toMenuItems(groups, action =>
      executePaneAction(store, { kind: 'workspace' }, tabId, paneId, action),
    )
  }
}

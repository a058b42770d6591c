import type { DropdownMenuItem } from '@nuxt/ui'
import type { LayoutStack } from '@shared/workspace/layout-types.ts'
import { computed, type ComputedRef } from 'vue'
import { executePaneAction } from '@/commands/shortcuts/pane-actions.ts'
import { useMenuItems } from '@/components/Common/Keyboard/useMenuItems.ts'
import { buildPaneMenu, buildStackTabMenu } from '@/model/workspace/panes/pane-menu.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { listTabs } from '@/store/workspace/tabs/describe-tab.ts'
import type { PaneScope } from '@/components/Common/Panes/pane-scope.ts'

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
      // The menu of a terminal already has its own entry for renaming.
      canRename: withRename() && pane.binding?.kind !== 'shell',
      tabs: listTabs(store),
      currentTabId: tabId,
    })
    const items = toMenuItems(groups, action => executePaneAction(store, host, tabId, paneId, action))
    return own().length ? [own(), ...items] : items
  })
}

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
      tabs: listTabs(store),
      currentTabId: tabId,
    })
    const paneId = stack.panes[index]!.id
    return toMenuItems(groups, action =>
      executePaneAction(store, { kind: 'workspace' }, tabId, paneId, action),
    )
  }
}

/*
 * Builds the menu of a pane and the menu of a single tab in a stack, sharing the items for
 * fullscreen, renaming and moving to another tab. The pane menu is a computed that reads its
 * scope; the stack menu is a function that reads its scope anew at each call and takes the index
 * of the tab. Both hand the tab and pane ids to the store, which does the work, except that
 * renaming goes through a handle registered for the pane.
 */
import type { DropdownMenuItem } from '@nuxt/ui'
import type { LayoutStack } from '@shared/workspace/layout-types.ts'
import { computed, type ComputedRef } from 'vue'
import { panePalette } from '@/commands/palette/pane-palette.ts'
import { paneRenameHandles } from '@/commands/shortcuts/registries.ts'
import { useShortcutKbds } from '@/commands/shortcuts/shortcut-labels.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import type { PaneScope } from './pane-scope.ts'

type Kbds = (commandId: string) => string[]

function fullscreenItem(isOn: boolean, kbds: Kbds, onSelect: () => void): DropdownMenuItem {
  return {
    label: isOn ? 'Exit fullscreen' : 'Enter fullscreen',
    icon: isOn ? 'i-lucide-minimize' : 'i-lucide-maximize',
    kbds: kbds('togglePaneFullscreen'),
    onSelect,
  }
}
function renameItem(paneId: string, kbds: Kbds): DropdownMenuItem {
  return {
    label: 'Rename…',
    icon: 'i-lucide-pencil',
    kbds: kbds('renameCurrentPane'),
    // The handle is looked up on selection, not when the menu is built, so one registered in
    // between is found. Without a handle nothing happens.
    onSelect: () => void paneRenameHandles.get(paneId)?.rename(),
  }
}
function moveToTabItem(tabId: string, paneId: string, kbds: Kbds): DropdownMenuItem {
  const store = useVelmora()
  // The pane's own tab is left out, and a tab without a label of its own is listed by its name.
  const others = store.state.tabs
    .filter(({ id }) => id !== tabId)
    .map(({ id, name }) => ({
      label: store.getTabLabel(id) ?? name,
      onSelect: () => store.movePaneToTab(tabId, paneId, id),
    }))
  const newWorkspace = {
    label: 'New workspace',
    icon: 'i-lucide-square-plus',
    kbds: kbds('movePaneToNewWorkspace'),
    onSelect: () => store.movePaneToNewTab(tabId, paneId),
  }
  // With a single tab open, others is empty and its group is dropped, which leaves only 'New
  // workspace'.
  return {
    label: 'Move to tab',
    icon: 'i-lucide-square-arrow-out-up-right',
    children: [others, [newWorkspace]].filter(group => group.length),
  }
}

/** What can be done with a pane; what it offers itself comes first. */
export function usePaneMenu(
  scope: PaneScope,
  own: () => DropdownMenuItem[],
  { withRename = (): boolean => false } = {},
): ComputedRef<DropdownMenuItem[][]> {
  const store = useVelmora()
  const kbds = useShortcutKbds()
  return computed(() => {
    // Read inside the computed, so that changes to a reactive scope reach the menu.
    const { tabId, paneId, pane, fullscreen } = scope
    // A terminal offers it itself.
    const canRename = withRename() && pane.binding?.kind !== 'shell'
    const first = canRename ? [...own(), renameItem(paneId, kbds)] : own()
    const layout: DropdownMenuItem[] = [
      fullscreenItem(fullscreen, kbds, () => store.togglePaneFullscreen(tabId, paneId)),
      {
        label: 'Split horizontally',
        icon: 'i-lucide-square-split-horizontal',
        kbds: kbds('splitPaneRight'),
        onSelect: () => store.splitTabPane(tabId, paneId, 'horizontal'),
      },
      {
        label: 'Split vertically',
        icon: 'i-lucide-square-split-vertical',
        kbds: kbds('splitPaneDown'),
        onSelect: () => store.splitTabPane(tabId, paneId, 'vertical'),
      },
      {
        label: 'New stacked tab...',
        icon: 'i-lucide-panel-top-open',
        onSelect: () => store.newEmptyStackTab(tabId, paneId),
      },
      moveToTabItem(tabId, paneId, kbds),
    ]
    const end: DropdownMenuItem[] = [
      {
        label: 'Replace pane with...',
        icon: 'i-lucide-replace',
        // For an empty pane replace is false, as there is no binding to replace.
        onSelect: () => panePalette.openFor({ tabId, paneId, replace: !!pane.binding }),
      },
      {
        label: 'Clear pane',
        icon: 'i-lucide-trash-2',
        disabled: !pane.binding,
        onSelect: () => store.clearPaneScript(tabId, paneId),
      },
      {
        label: 'Close pane',
        icon: 'i-lucide-x',
        kbds: kbds('closeCurrentPane'),
        onSelect: () => store.closeTabPane(tabId, paneId),
      },
    ]
    // If the pane offers nothing itself and can't be renamed here, first is empty and would
    // otherwise be an empty group.
    return [first, layout, end].filter(group => group.length)
  })
}

/** What can be done with one tab of a stack. Keys act on the shown one only, so only there they are taught. */
export function useStackTabMenu(
  scope: () => { tabId: string; stack: LayoutStack; fullscreen: boolean },
): (index: number) => DropdownMenuItem[][] {
  const store = useVelmora()
  const allKbds = useShortcutKbds()
  return index => {
    const { tabId, stack, fullscreen } = scope()
    const ids = stack.panes.map(({ id }) => id)
    // The index must be that of a pane in the stack; nothing checks it.
    const paneId = ids[index]!
    const others = ids.filter(id => id !== paneId)
    // With activeIndex 1, only the menu for index 1 shows shortcuts.
    const kbds: Kbds = id => (index === stack.activeIndex ? allKbds(id) : [])
    // The pane is placed beside the first of the others: from a, b, c, moving b out uses a as the
    // target. This needs a stack of at least two panes.
    const moveOut = (zone: 'right' | 'bottom') => () => store.movePaneOnTab(tabId, paneId, others[0]!, zone)
    const closing: DropdownMenuItem[] = [
      {
        label: 'Close',
        icon: 'i-lucide-x',
        kbds: kbds('closeCurrentPane'),
        onSelect: () => store.closeTabPane(tabId, paneId),
      },
      {
        label: 'Close other tabs',
        icon: 'i-lucide-panel-top-close',
        onSelect: () => store.closeTabPanes(tabId, others),
      },
    ]
    // In a stack of three, index 0 closes the panes at 1 and 2; index 2 has nothing to its right
    // and gets no entry.
    if (index < ids.length - 1)
      closing.push({
        label: 'Close tabs to the right',
        icon: 'i-lucide-arrow-right-to-line',
        onSelect: () => store.closeTabPanes(tabId, ids.slice(index + 1)),
      })
    // Leaving fullscreen needs no pane id, so it works from whichever tab's menu is open; entering
    // it uses the pane of this tab.
    return [
      [
        renameItem(paneId, kbds),
        {
          label: 'Move out of stack',
          icon: 'i-lucide-panel-right-open',
          children: [
            { label: 'Right', kbds: kbds('moveOutOfStackRight'), onSelect: moveOut('right') },
            { label: 'Down', kbds: kbds('moveOutOfStackDown'), onSelect: moveOut('bottom') },
          ],
        },
        moveToTabItem(tabId, paneId, kbds),
      ],
      [
        fullscreenItem(fullscreen, kbds, () =>
          fullscreen ? store.exitPaneFullscreen() : store.togglePaneFullscreen(tabId, paneId),
        ),
      ],
      closing,
    ]
  }
}

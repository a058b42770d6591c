import type { MenuEntry, MenuGroups } from '../../app/menu-entry.ts'
import type { PaneAction } from './pane-action.ts'
import type { PaneHost } from './pane-host.ts'

type Entry = MenuEntry<PaneAction>

interface PaneTabs {
  tabs: readonly { id: string; label: string; description?: string }[]
  currentTabId: string
}

const RENAME: Entry = {
  label: 'Rename…',
  icon: 'i-lucide-pencil',
  action: { type: 'rename' },
  command: 'renameCurrentPane',
}
const fullscreenToggleItem = (isFullscreen: boolean): Entry => ({
  label: isFullscreen ? 'Exit fullscreen' : 'Enter fullscreen',
  icon: isFullscreen ? 'i-lucide-minimize-2' : 'i-lucide-maximize-2',
  action: { type: 'toggleFullscreen' },
  command: 'togglePaneFullscreen',
})
const moveToTabEntry = ({ tabs, currentTabId }: PaneTabs): Entry => ({
  label: 'Move to tab',
  icon: 'i-lucide-square-arrow-out-up-right',
  children: [
    tabs
      .filter(({ id }) => id !== currentTabId)
      .map(({ id, label, description }) => ({
        label,
        description,
        action: { type: 'moveToTab', tabId: id },
      })),
    [
      {
        label: 'New workspace',
        icon: 'i-lucide-square-plus',
        action: { type: 'moveToTab', tabId: null },
        command: 'movePaneToNewWorkspace',
      },
    ],
  ],
})

interface PaneMenuState extends PaneTabs {
  host: PaneHost
  fullscreen: boolean
  isEmpty: boolean
  canRename: boolean
}
export function buildPaneMenu(pane: PaneMenuState): MenuGroups<PaneAction> {
  const first = pane.canRename ? [RENAME] : []
  if (pane.host.kind === 'detached')
    return [
      first,
      [
        {
          label: pane.host.promoteLabel,
          icon: 'i-lucide-maximize',
          action: { type: 'promoteGlance' },
          command: 'promoteGlance',
        },
        {
          label: pane.host.back ? 'Back' : 'Close glance',
          icon: 'i-lucide-x',
          action: { type: 'close' },
          command: 'closeGlance',
        },
      ],
    ]
  return [
    first,
    [
      fullscreenToggleItem(pane.fullscreen),
      {
        label: 'Split horizontally',
        icon: 'i-lucide-square-split-horizontal',
        action: { type: 'split', direction: 'horizontal' },
        command: 'splitPaneRight',
      },
      {
        label: 'Split vertically',
        icon: 'i-lucide-square-split-vertical',
        action: { type: 'split', direction: 'vertical' },
        command: 'splitPaneDown',
      },
      { label: 'New stacked tab...', icon: 'i-lucide-panel-top-open', action: { type: 'newStackTab' } },
      { label: 'Replace pane with...', icon: 'i-lucide-replace', action: { type: 'replacePane' } },
      moveToTabEntry(pane),
      {
        label: 'Clear pane',
        icon: 'i-lucide-trash-2',
        action: { type: 'clearPane' },
        disabled: pane.isEmpty,
      },
      { label: 'Close pane', icon: 'i-lucide-x', action: { type: 'close' }, command: 'closeCurrentPane' },
    ],
  ]
}

interface StackTabMenuState extends PaneTabs {
  index: number
  count: number
  /** Shortcuts act on the visible tab, so only its menu shows them. */
  isShown: boolean
  fullscreen: boolean
}
export function buildStackTabMenu(tab: StackTabMenuState): MenuGroups<PaneAction> {
  const { count, fullscreen, index, isShown } = tab
  const closing: Entry[] = [
    { label: 'Close', icon: 'i-lucide-x', action: { type: 'close' }, command: 'closeCurrentPane' },
  ]
  if (count > 1)
    closing.push({
      label: 'Close other tabs',
      icon: 'i-lucide-panel-top-close',
      action: { type: 'closeOthers' },
    })
  if (index < count - 1)
    closing.push({
      label: 'Close tabs to the right',
      icon: 'i-lucide-arrow-right-to-line',
      action: { type: 'closeToRight' },
    })
  const outOfStack: Entry = {
    label: 'Move out of stack',
    icon: 'i-lucide-panel-right-open',
    children: [
      [
        {
          label: 'Right',
          action: { type: 'moveOutOfStack', zone: 'right' },
          command: 'moveOutOfStackRight',
        },
        {
          label: 'Down',
          action: { type: 'moveOutOfStack', zone: 'bottom' },
          command: 'moveOutOfStackDown',
        },
      ],
    ],
  }
  const groups = [[RENAME, outOfStack, moveToTabEntry(tab)], [fullscreenToggleItem(fullscreen)], closing]
  return isShown ? groups : withoutCommands(groups)
}
function withoutCommands(groups: MenuGroups<PaneAction>): MenuGroups<PaneAction> {
  return groups.map(group =>
    group.map(({ children, command: _, ...entry }) => ({
      ...entry,
      children: children && withoutCommands(children),
    })),
  )
}

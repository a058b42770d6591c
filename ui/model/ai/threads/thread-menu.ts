import type { MenuEntry, MenuGroups } from '../../app/menu-entry.ts'

export interface AiThreadMenuState {
  threadId: string
  title: string
  /** Null for a thread without turns, which can't be pinned. */
  pinned: boolean | null
  /**
   * The place where the menu opens: on a tab of a pane, a row of the explorer, or in the assistant's list. On phones, this list
   * has no panes beside it in which a thread could open.
   */
  surface: 'tab' | 'explorer' | 'rail' | 'phoneList'
  canClose?: boolean
  hasOthers?: boolean
  hasRight?: boolean
  /** Absent when the thread can't be marked as read or unread. */
  unread?: boolean
}
export type AiThreadMenuAction =
  | { type: 'open' | 'close' | 'closeOthers' | 'closeToRight' | 'rename' | 'archive'; threadId: string }
  | { type: 'setRead'; threadId: string; read: boolean }
  | { type: 'setPinned'; threadId: string; pinned: boolean }

export function buildAiThreadMenuItems(state: AiThreadMenuState): MenuGroups<AiThreadMenuAction> {
  const { canClose = false, hasOthers, hasRight, pinned, surface, threadId, unread } = state
  const isTab = surface === 'tab'
  const isRow = surface === 'explorer'
  const first: MenuEntry<AiThreadMenuAction>[] = isTab
    ? [
        {
          label: 'Close',
          icon: 'i-lucide-x',
          command: 'closeAiThreadTab',
          disabled: !canClose,
          action: { type: 'close', threadId },
        },
      ]
    : surface === 'phoneList'
      ? []
      : [
          {
            label: surface === 'rail' ? 'Open in a workspace pane' : 'Open',
            icon: 'i-lucide-square-arrow-out-up-right',
            opensPane: true,
            action: { type: 'open', threadId },
          },
        ]
  if (isTab && hasOthers) first.push({ label: 'Close other tabs', action: { type: 'closeOthers', threadId } })
  if (isTab && hasRight)
    first.push({ label: 'Close tabs to the right', action: { type: 'closeToRight', threadId } })
  if (unread !== undefined)
    first.push({
      label: unread ? 'Mark as read' : 'Mark as unread',
      icon: unread ? 'i-lucide-mail-open' : 'i-lucide-mail',
      command: unread && isTab ? 'markAiThreadRead' : undefined,
      action: { type: 'setRead', threadId, read: unread },
    })
  if (pinned === null) return [first]
  return [
    first,
    [
      {
        label: pinned ? 'Unpin thread' : 'Pin thread',
        icon: pinned ? 'i-lucide-pin-off' : 'i-lucide-pin',
        command: isRow ? 'toggleExplorerRowPinned' : undefined,
        action: { type: 'setPinned', threadId, pinned: !pinned },
      },
      {
        label: 'Rename…',
        icon: 'i-lucide-pencil',
        command: isRow ? 'renameExplorerRow' : 'renameAiThread',
        action: { type: 'rename', threadId },
      },
    ],
    [
      {
        label: 'Archive thread',
        icon: 'i-lucide-archive',
        color: 'error',
        command: isRow ? 'deleteExplorerRow' : undefined,
        action: { type: 'archive', threadId },
      },
    ],
  ]
}

import { nextTick, type Ref, watch } from 'vue'
import {
  useVirtualListKeyboardFocus,
  type VirtualListFocus,
} from '@/components/Common/Keyboard/useVirtualListKeyboardFocus.ts'
import type { InboxListEntry } from '@/model/inbox/list-groups.ts'
import { useInbox } from '@/store/inbox/inbox.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { type InboxCommand, useInboxCommand } from './useInboxCommand.ts'
import { useInboxDone } from './useInboxDone.ts'

const rowKeyOf = (element: Element) =>
  element.closest<HTMLElement>('[data-inbox-row]')?.dataset.inboxRow ?? null

export function useInboxListKeyboard(
  region: Readonly<Ref<HTMLElement | null>>,
  list: { entries: () => readonly InboxListEntry[]; scrollToItem: (index: number) => void },
  menus: { group: () => void; filter: () => void },
): VirtualListFocus & { handleKey: (event: KeyboardEvent) => void } {
  const { setInboxOpen } = useVelmora()
  const inbox = useInbox()
  const { done } = useInboxDone()
  const commandOf = useInboxCommand()
  const focus = useVirtualListKeyboardFocus({
    root: () => region.value,
    items: list.entries,
    itemKey: entry => (entry.type === 'row' ? entry.item.key : null),
    readRowKey: rowKeyOf,
    findRow: (root, key) => root.querySelector<HTMLElement>(`button[data-inbox-key="${CSS.escape(key)}"]`),
    scrollToItem: list.scrollToItem,
  })
  const indexOf = (key: string | null) =>
    list.entries().findIndex(entry => entry.type === 'row' && entry.item.key === key)
  function focusKey(key: string | null): void {
    const index = indexOf(key)
    if (index >= 0) void focus.focusItem(index)
    else region.value?.focus({ preventScroll: true })
  }
  watch(inbox.selectedInboxKey, key => {
    const focused = focus.focusedRowKey()
    if (focused !== null && focused !== key) void nextTick(() => focusKey(key))
  })

  function move(target: string | null, step: 1 | -1, extend: boolean): void {
    const keys = inbox.inboxListItems.value.map(({ key }) => key)
    const at = target === null ? -1 : keys.indexOf(target)
    const next = keys[at < 0 ? 0 : Math.max(0, Math.min(at + step, keys.length - 1))]
    if (!next) return
    if (extend && target !== null) inbox.extendInboxChecked(target, next)
    // Select the row now. The next key may be pressed before the row has the focus.
    inbox.setSelectedInboxKey(next)
    focusKey(next)
  }
  function act(command: InboxCommand, target: string): void {
    if (command === 'inboxDone') {
      const checked = inbox.inboxCheckedItems.value
      done(checked.length ? checked : inbox.inboxListItems.value.filter(({ key }) => key === target))
      void nextTick(() => focusKey(inbox.selectedInboxKey.value))
    } else if (command === 'inboxOpenInSpace') inbox.openInboxItem()
    else {
      inbox.settleInboxDetailPane()
      // The row's button for snoozing is created only after this change.
      void nextTick(() => {
        const row = region.value?.querySelector(`[data-inbox-row="${CSS.escape(target)}"]`)
        row?.querySelector<HTMLElement>('[data-inbox-snooze]')?.click()
      })
    }
  }
  function run(command: InboxCommand, event: KeyboardEvent): void {
    const row = rowKeyOf(event.target as Element)
    const target = indexOf(row) < 0 ? inbox.selectedInboxKey.value : row
    switch (command) {
      case 'inboxNext':
      case 'inboxExtendNext':
        return move(target, 1, command === 'inboxExtendNext')
      case 'inboxPrevious':
      case 'inboxExtendPrevious':
        return move(target, -1, command === 'inboxExtendPrevious')
      case 'inboxGroupBy':
        return menus.group()
      case 'inboxFilterProjects':
        return menus.filter()
      case 'inboxClearChecked':
        // Escape first unchecks the items. Pressed again, it closes the inbox.
        if (inbox.inboxCheckedKeys.value.size) inbox.clearInboxChecked()
        else if (!event.repeat) setInboxOpen(false)
        return
      default:
        if (target === null || indexOf(target) < 0 || event.repeat) return
        if (command === 'inboxToggleChecked') inbox.toggleInboxChecked(target)
        else if (command === 'inboxCheckGroup') inbox.checkInboxGroup(target)
        else act(command, target)
    }
  }
  return {
    ...focus,
    handleKey(event) {
      const command = commandOf(event)
      if (!command) {
        focus.handleKeydown(event)
        return
      }
      event.preventDefault()
      event.stopPropagation()
      run(command, event)
    },
  }
}

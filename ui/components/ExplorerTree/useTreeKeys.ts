import { nextTick, type Ref } from 'vue'
import {
  useVirtualListKeyboardFocus,
  type VirtualListFocus,
} from '@/components/Common/Keyboard/useVirtualListKeyboardFocus.ts'
import type { ExplorerFlatRow } from '@/model/explorer/flat-rows.ts'
import { typesCharacter } from '@/settings/shortcuts/event-key.ts'

interface TreeOptions {
  root: () => HTMLElement | null
  rows: () => readonly ExplorerFlatRow[]
  reveal: (index: number) => void
  activate: (row: ExplorerFlatRow) => void
  setExpanded: (row: ExplorerFlatRow, expanded: boolean) => void
  pageSize: () => number
}
export interface TreeKeys extends Pick<
  VirtualListFocus,
  'handleFocusin' | 'handleFocusout' | 'restoreFocus' | 'remember'
> {
  /** Id of the row that has the focus, or had it last. */
  focusedId: Readonly<Ref<string | null>>
  handleKey: (event: KeyboardEvent) => void
  focusRow: (index: number) => Promise<void>
}

const TYPING_MS = 700
const FIELDS = 'a, button, input, select, textarea, [contenteditable]'

/**
 * Removes the buttons of all other rows from the tab order for a moment. Tab then goes through the buttons of the focused row and
 * out of the list.
 */
function passOtherRows(root: HTMLElement | null, own: Element | null): void {
  const buttons = [...(root?.querySelectorAll<HTMLElement>('button:not([tabindex])') ?? [])]
  const others = buttons.filter(button => !own?.contains(button))
  for (const button of others) button.tabIndex = -1
  // Restore them afterwards, as the browser moves the focus only after this event.
  setTimeout(() => others.forEach(button => button.removeAttribute('tabindex')))
}

/** Keyboard navigation of a tree: arrow keys, Home, End, and typing the beginning of a name. */
export function useTreeKeys(options: TreeOptions): TreeKeys {
  let typed = ''
  let typedAt = 0
  const focus = useVirtualListKeyboardFocus<ExplorerFlatRow>({
    root: options.root,
    items: options.rows,
    itemKey: ({ id }) => id,
    readRowKey: element =>
      element.closest<HTMLElement>('[data-explorer-item-id]')?.dataset.explorerItemId ?? null,
    findRow: (root, key) => root.querySelector<HTMLElement>(`[data-explorer-item-id="${CSS.escape(key)}"]`),
    scrollToItem: options.reveal,
    pageSize: options.pageSize,
  })
  const focusedId = focus.rememberedKey
  const indexOf = (id: string | null) => options.rows().findIndex(row => row.id === id)

  /** Activates a row. If that replaces the row by others, as "Show more" does, the first of them gets the focus. */
  async function activate(row: ExplorerFlatRow, at: number): Promise<void> {
    options.activate(row)
    await nextTick()
    const now = indexOf(row.id)
    if (now >= 0 && now !== at) await focus.focusItem(Math.min(now, at))
  }
  function findTyped(from: number, key: string, now: number): number {
    typed = now - typedAt < TYPING_MS ? typed + key : key
    typedAt = now
    const rows = options.rows()
    const start = typed.length > 1 ? from : from + 1
    const order = rows.map((_, i) => (start + i) % rows.length)
    return order.find(i => rows[i]!.item.label.toLowerCase().startsWith(typed.toLowerCase())) ?? -1
  }

  /** Handles a key for a row. Returns the index of a row to focus, or null if the key does nothing. */
  function act(key: string, row: ExplorerFlatRow, at: number): number | void | null {
    if (key === 'ArrowRight') {
      if (row.expanded) return at + 1
      if (row.expandable) options.setExpanded(row, true)
    } else if (key === 'ArrowLeft') {
      if (row.expanded) options.setExpanded(row, false)
      else if (row.parentId !== null) return indexOf(row.parentId)
    } else if (key === 'Enter' || key === ' ') void activate(row, at)
    else return null
  }
  function handleKey(event: KeyboardEvent): void {
    if (event.key === 'Tab')
      passOtherRows(options.root(), (event.target as Element).closest('[data-explorer-item-id]'))
    const hasModifier = event.altKey || event.ctrlKey || event.metaKey
    if ((hasModifier && !typesCharacter(event)) || event.isComposing) return
    if (event.shiftKey && event.key.length > 1) return
    const isField = event.target instanceof Element && event.target.closest(FIELDS)
    if (isField && (event.key === 'Enter' || event.key === ' ')) return
    if (focus.handleKeydown(event)) return event.stopPropagation()
    const at = indexOf(focusedId.value)
    const row = options.rows()[at]
    if (!row) return
    // The space bar presses a row, unless the person is typing a name that contains a space.
    const isInText = event.key === ' ' && event.timeStamp - typedAt < TYPING_MS
    let next = isInText ? null : act(event.key, row, at)
    if (next === null) {
      if (event.key.length !== 1) return
      next = findTyped(at, event.key, event.timeStamp)
    }
    event.preventDefault()
    event.stopPropagation()
    if (typeof next === 'number' && next >= 0) void focus.focusItem(next)
  }
  return { ...focus, focusedId, handleKey, focusRow: focus.focusItem }
}

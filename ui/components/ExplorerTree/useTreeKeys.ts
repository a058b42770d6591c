import { nextTick, type Ref } from 'vue'
import {
  useVirtualListKeyboardFocus,
  type VirtualListFocus,
} from '@/components/Common/Keyboard/useVirtualListKeyboardFocus.ts'
import type { ExplorerFlatRow } from '@/model/explorer/flat-rows.ts'

interface TreeOptions {
  root: () => HTMLElement | null
  rows: () => readonly ExplorerFlatRow[]
  reveal: (index: number) => void
  activate: (row: ExplorerFlatRow) => void
  setExpanded: (row: ExplorerFlatRow, expanded: boolean) => void
  /** How many rows are seen at once. */
  pageSize: () => number
}
export interface TreeKeys extends Pick<
  VirtualListFocus,
  'handleFocusin' | 'handleFocusout' | 'restoreFocus' | 'remember'
> {
  /** The row that has, or last had, the keyboard. */
  focusedId: Readonly<Ref<string | null>>
  handleKey: (event: KeyboardEvent) => void
  focusRow: (index: number) => Promise<void>
}

const TYPING_MS = 700
/** As long as a pane may take until it asks for the keyboard. */
export const OPENING_MS = 1000
const FIELDS = 'a, button, input, select, textarea, [contenteditable]'

/** What is typed until the row's pane is there belongs to that. Gives back what tells that it opens none. */
export function expectRow(open: () => void): () => void {
  let end = (_: boolean) => {}
  const opening = new Promise<boolean>(resolve => (end = resolve))
  open()
  void opening
  // Nobody says when it is there.
  setTimeout(end, OPENING_MS, true)
  return () => end(false)
}

/** With Tab the person goes to the buttons of their own row, and then out of the list, not through those of all rows. */
function passOtherRows(root: HTMLElement | null, own: Element | null): void {
  const buttons = [...(root?.querySelectorAll<HTMLElement>('button:not([tabindex])') ?? [])]
  const others = buttons.filter(button => !own?.contains(button))
  for (const button of others) button.tabIndex = -1
  // The keyboard moves right after the key was heard.
  setTimeout(() => others.forEach(button => button.removeAttribute('tabindex')))
}

/** Walking through a tree by keyboard: arrows, Home, End, and the first letters of a name. */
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

  /** The keyboard goes on from where a row was that has made room for others, such as "Show more". */
  async function activate(row: ExplorerFlatRow, at: number): Promise<void> {
    let callOff = () => {}
    if (row.expandable) options.activate(row)
    else callOff = expectRow(() => options.activate(row))
    await nextTick()
    const now = indexOf(row.id)
    if (now < 0 || now === at) return
    callOff()
    await focus.focusItem(Math.min(now, at))
  }
  function findTyped(from: number, key: string, now: number): number {
    typed = now - typedAt < TYPING_MS ? typed + key : key
    typedAt = now
    const rows = options.rows()
    const start = typed.length > 1 ? from : from + 1
    const order = rows.map((_, i) => (start + i) % rows.length)
    return order.find(i => rows[i]!.item.label.toLowerCase().startsWith(typed.toLowerCase())) ?? -1
  }

  /** What a key does with a row; a number is another row to go to, null means that it does nothing. */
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
    if (event.altKey || event.ctrlKey || event.metaKey || event.isComposing) return
    if (event.shiftKey && event.key.length > 1) return
    const isField = event.target instanceof Element && event.target.closest(FIELDS)
    if (isField && (event.key === 'Enter' || event.key === ' ')) return
    if (focus.handleKeydown(event)) return event.stopPropagation()
    const at = indexOf(focusedId.value)
    const row = options.rows()[at]
    if (!row) return
    // The blank between two words opens nothing.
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

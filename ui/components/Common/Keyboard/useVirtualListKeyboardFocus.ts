import { useEventListener } from '@vueuse/core'
import { nextTick, readonly, type Ref, ref } from 'vue'
import { rovingIndexForKey } from '@/model/app/roving-index.ts'

/** Number of frames to wait for a row to appear. A row that is far away is rendered only after the list has scrolled there. */
const MOST_FRAMES = 10

export interface VirtualListFocusOptions<T> {
  root: () => HTMLElement | null
  items: () => readonly T[]
  /** Key of an item, or null if the item can't have the focus. */
  itemKey: (item: T) => string | null
  readRowKey: (element: Element, root: HTMLElement) => string | null
  findRow: (root: HTMLElement, key: string) => HTMLElement | null
  scrollToItem: (index: number) => void
  pageSize?: () => number
}
export interface VirtualListFocus {
  /** The row that had the focus last, even if it isn't rendered. */
  rememberedKey: Readonly<Ref<string | null>>
  /** Moves the focus by arrow, Home, End and page keys. Returns true if the key was handled. */
  handleKeydown: (event: KeyboardEvent) => boolean
  handleFocusin: (event: FocusEvent) => void
  handleFocusout: (event: FocusEvent) => void
  /** Call this after the list has rendered other rows. The focused row may have been removed or be back. */
  restoreFocus: () => void
  focusedRowKey: () => string | null
  focusItem: (index: number) => Promise<void>
  /** Returns the focus to the list without scrolling. Only a list that wasn't used before scrolls to the item. */
  comeBack: (index: number) => void
  remember: (key: string) => void
  /** Scrolls to a newly selected row. If the row selected before had the focus, the new one gets it. */
  followSelection: (before: string | null, index: number) => void
}

/**
 * Keeps the focus in a list that renders only its visible rows. It stays on the same row, or on the list itself while that row
 * isn't rendered.
 */
export function useVirtualListKeyboardFocus<T>(options: VirtualListFocusOptions<T>): VirtualListFocus {
  const rememberedKey = ref<string | null>(null)
  let newest = 0
  /** Whether the focus belongs to the list, even if the focused row was removed. */
  let isHere = false
  let isPressed = false
  useEventListener(document, 'focusin', ({ target }) => {
    isHere = options.root()?.contains(target as Node) === true
  })
  useEventListener(
    document,
    ['pointerdown', 'pointerup'],
    ({ type }) => {
      // Forget the press after a moment. What a tap causes later must not count as a press outside the list.
      isPressed = type === 'pointerdown'
      if (isPressed) setTimeout(() => (isPressed = false))
    },
    { capture: true },
  )

  const keyAround = (target: EventTarget | null) => {
    const root = options.root()
    return root && target instanceof Element && target !== root ? options.readRowKey(target, root) : null
  }
  const findVisible = (key: string | null) => {
    const root = options.root()
    const row = root && key !== null ? options.findRow(root, key) : null
    return row?.checkVisibility() ? row : null
  }
  const isNowhere = () => !document.activeElement || document.activeElement === document.body
  const focusRemembered = () =>
    (findVisible(rememberedKey.value) ?? options.root())?.focus({ preventScroll: true })

  async function focusItem(index: number): Promise<void> {
    const item = options.items()[index]
    const key = item === undefined ? null : options.itemKey(item)
    if (key === null) return
    const request = ++newest
    rememberedKey.value = key
    isHere = true
    options.scrollToItem(index)
    for (let frame = 0; frame <= MOST_FRAMES && request === newest; frame++) {
      const row = findVisible(key)
      if (row) return row.focus({ preventScroll: true })
      await nextTick()
      await new Promise(requestAnimationFrame)
    }
  }

  return {
    rememberedKey: readonly(rememberedKey),
    focusItem,
    comeBack(index) {
      if (rememberedKey.value === null && !options.root()?.scrollTop) return void focusItem(index)
      isHere = true
      const item = options.items()[index]
      if (item !== undefined) rememberedKey.value = options.itemKey(item)
      focusRemembered()
    },
    remember: key => (rememberedKey.value = key),
    followSelection(before, index) {
      const focused = keyAround(document.activeElement)
      if (focused !== null && focused === before) return void focusItem(index)
      options.scrollToItem(index)
      if (focused === null) rememberedKey.value = options.itemKey(options.items()[index]!)
    },
    focusedRowKey: () => keyAround(document.activeElement),
    handleKeydown(event) {
      const key = keyAround(event.target) ?? (event.target === options.root() ? rememberedKey.value : null)
      if (key === null) return false
      const places = options.items().flatMap((item, index) => {
        const found = options.itemKey(item)
        return found === null ? [] : [{ key: found, index }]
      })
      const at = places.findIndex(place => place.key === key)
      const to = rovingIndexForKey(event, at, places.length, { pageSize: options.pageSize?.() })
      if (to === null) return false
      event.preventDefault()
      void focusItem(places[to]!.index)
      return true
    },
    handleFocusin({ target }) {
      const key = keyAround(target)
      if (key !== null) rememberedKey.value = key
    },
    handleFocusout({ target, relatedTarget }) {
      const root = options.root()
      if (isPressed) isHere = false
      if (relatedTarget || isPressed) return
      // If the focus went nowhere, the focused row was removed, or the window lost the focus. Only the first case needs help.
      setTimeout(() => {
        if (!root?.isConnected || !isHere || !isNowhere() || !document.hasFocus()) return
        const holder = target as HTMLElement
        if (root.contains(holder) && holder.checkVisibility()) holder.focus({ preventScroll: true })
        // A button that is disabled, for example during its own action, can't take the focus back. Focus its row instead.
        if (isNowhere()) focusRemembered()
      })
    },
    restoreFocus() {
      const root = options.root()
      const holder = document.activeElement
      if (!root || !isHere) return
      if (isNowhere()) return focusRemembered()
      if (rememberedKey.value === null || !root.contains(holder)) return
      const key = keyAround(holder)
      // If a button outside the rows has the focus, it keeps it.
      if (holder !== root && (key === null || key === rememberedKey.value)) return
      focusRemembered()
    },
  }
}

import { useEventListener } from '@vueuse/core'
import { nextTick, readonly, type Ref, ref } from 'vue'
import { rovingIndexForKey } from '@/model/app/roving-index.ts'

/** A distant row is rendered only after the list has scrolled there. */
const MOST_FRAMES = 10

export interface VirtualListFocusOptions<T> {
  root: () => HTMLElement | null
  items: () => readonly T[]
  /** Null for items that can't have the focus. */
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
  /** Call after the list has rendered other rows. */
  restoreFocus: () => void
  focusedRowKey: () => string | null
  focusItem: (index: number) => Promise<void>
  /** Returns the focus to the list without scrolling. Only the first time it scrolls to the item. */
  comeBack: (index: number) => void
  remember: (key: string) => void
  /** Scrolls to a newly selected row. The focus follows if it was on the previous one. */
  followSelection: (before: string | null, index: number) => void
}

/** Keeps the focus in a virtual list: on the same row, or on the list itself while that row isn't rendered. */
export function useVirtualListKeyboardFocus<T>(options: VirtualListFocusOptions<T>): VirtualListFocus {
  const rememberedKey = ref<string | null>(null)
  let newest = 0
  /** The list has the focus, even if the focused row was removed. */
  let isHere = false
  let isPressed = false
  useEventListener(document, 'focusin', ({ target }) => {
    isHere = options.root()?.contains(target as Node) === true
  })
  useEventListener(
    document,
    ['pointerdown', 'pointerup'],
    ({ type }) => {
      // Taps end at once. Their effects must not count as a press outside the list.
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
      // The focus is lost if the window lost it or the row was removed.
      setTimeout(() => {
        if (!root?.isConnected || !isHere || !isNowhere() || !document.hasFocus()) return
        const holder = target as HTMLElement
        if (root.contains(holder) && holder.checkVisibility()) holder.focus({ preventScroll: true })
        // A disabled button, e.g. during its action, can't take the focus.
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
      // A button outside the rows keeps the focus.
      if (holder !== root && (key === null || key === rememberedKey.value)) return
      focusRemembered()
    },
  }
}

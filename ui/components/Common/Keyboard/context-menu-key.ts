/** Whether the key opens the context menu. Shift+F10 is handled here, as not every system sends a `contextmenu` event for it. */
export function isContextMenuKey({ key, shiftKey, altKey, ctrlKey, metaKey }: KeyboardEvent): boolean {
  if (altKey || ctrlKey || metaKey) return false
  return shiftKey ? key === 'F10' : key === 'ContextMenu'
}

export function openContextMenuFromKeyboard(element: Element): void {
  const { left, bottom, width } = element.getBoundingClientRect()
  element.dispatchEvent(
    new MouseEvent('contextmenu', {
      bubbles: true,
      cancelable: true,
      button: 2,
      clientX: left + Math.min(width / 2, 24),
      clientY: bottom,
    }),
  )
}

/** Opens the focused element's context menu if the key asks for it. */
export function openContextMenuOnKey(event: KeyboardEvent): void {
  if (!isContextMenuKey(event)) return
  event.preventDefault()
  openContextMenuFromKeyboard(event.target as Element)
}

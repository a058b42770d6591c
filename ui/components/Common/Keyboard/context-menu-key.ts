/** The key for menus, or its old chord, which not every system turns into an event of its own. */
export function isContextMenuKey({ key, shiftKey, altKey, ctrlKey, metaKey }: KeyboardEvent): boolean {
  if (altKey || ctrlKey || metaKey) return false
  return shiftKey ? key === 'F10' : key === 'ContextMenu'
}

/** Opens the element's menu below it, as a right click there would. */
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

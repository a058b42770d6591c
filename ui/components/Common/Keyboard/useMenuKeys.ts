import { useEventListener } from '@vueuse/core'
import { takeKeys } from '@/commands/shortcuts/window-keys.ts'

/** If an entry of the open menu shows a function key, such as F2, the key runs that entry instead of the global shortcut. */
export function useMenuKeys(): void {
  // A submenu opened by a click takes the focus, so that its keys work.
  useEventListener(window, 'click', ({ detail, target }) => {
    const opener = target instanceof Element && target.closest('[role="menuitem"][aria-haspopup="menu"]')
    if (!opener || !detail) return
    requestAnimationFrame(() => document.getElementById(opener.getAttribute('aria-controls') ?? '')?.focus())
  })
  takeKeys(event => {
    const { altKey, ctrlKey, key, metaKey, shiftKey, target } = event
    // Only handle function keys. Menus use all other keys themselves.
    if (!/^F\d+$/.test(key) || altKey || ctrlKey || metaKey || shiftKey) return false
    const menu = target instanceof Element ? target.closest('[role="menu"]') : null
    const named = [...(menu?.querySelectorAll<HTMLElement>('[role="menuitem"]') ?? [])].find(
      entry => [...entry.querySelectorAll('kbd')].map(({ textContent }) => textContent.trim()).join() === key,
    )
    if (!named) return false
    event.preventDefault()
    named.click()
    return true
  })
}

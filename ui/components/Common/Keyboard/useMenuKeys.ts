import { useEventListener } from '@vueuse/core'
import { takeKeys } from '@/commands/shortcuts/window-keys.ts'

/** The key that an open menu names for one of its entries chooses it: it would act on something else once the menu is closed. */
export function useMenuKeys(): void {
  // Who has opened the entries beside one by a press goes on there by keys, too.
  useEventListener(window, 'click', ({ detail, target }) => {
    const opener = target instanceof Element && target.closest('[role="menuitem"][aria-haspopup="menu"]')
    if (!opener || !detail) return
    requestAnimationFrame(() => document.getElementById(opener.getAttribute('aria-controls') ?? '')?.focus())
  })
  takeKeys(event => {
    const { altKey, ctrlKey, key, metaKey, shiftKey, target } = event
    // Other keys mean something in a menu itself.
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

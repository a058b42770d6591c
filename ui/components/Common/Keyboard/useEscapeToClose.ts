import type { Ref } from 'vue'
import { hearSpareKeys } from '@/commands/shortcuts/window-keys.ts'
import { hasOpenLayer } from '../Kit/open-layers.ts'

/** Closes a page that covers the workspace on Escape, unless something inside or above it handles the key. */
export function useEscapeToClose(
  page: Readonly<Ref<HTMLElement | null>>,
  open: () => boolean,
  close: () => void,
): void {
  hearSpareKeys(event => {
    if (event.key !== 'Escape' || !open() || hasOpenLayer()) return
    // If nothing has the focus, the key is meant for this page.
    const { target } = event
    if (target !== document.body && !page.value?.contains(target as Node)) return
    event.preventDefault()
    close()
  })
}

import type { Ref } from 'vue'
import { hearSpareKeys } from '@/commands/shortcuts/window-keys.ts'
import { hasOpenLayer } from '../Kit/open-layers.ts'

/** Closes a full page on Escape, unless something inside or above it uses the key. */
export function useEscapeToClose(
  page: Readonly<Ref<HTMLElement | null>>,
  open: () => boolean,
  close: () => void,
): void {
  hearSpareKeys(event => {
    if (event.key !== 'Escape' || !open() || hasOpenLayer()) return
    // Without any focus, the key is meant for the page in front.
    const { target } = event
    if (target !== document.body && !page.value?.contains(target as Node)) return
    event.preventDefault()
    close()
  })
}

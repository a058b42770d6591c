import type { Ref } from 'vue'
import { hearSpareKeys } from '@/commands/shortcuts/window-keys.ts'
import { hasOpenLayer } from '../Kit/open-layers.ts'

/** Escape closes a full page, unless something in it or above it has a use for the key. */
export function useEscapeToClose(
  page: Readonly<Ref<HTMLElement | null>>,
  open: () => boolean,
  close: () => void,
): void {
  hearSpareKeys(event => {
    if (event.key !== 'Escape' || !open() || hasOpenLayer()) return
    // Without a focus anywhere, the key is meant for what is in front.
    const { target } = event
    if (target !== document.body && !page.value?.contains(target as Node)) return
    event.preventDefault()
    close()
  })
}

import { announce } from '@/platform/announcer.ts'

/** Beside several agents one must hear which of them it is; only in the pane where somebody works that goes without saying. */
export function announceFromPane(
  place: Element | null | undefined,
  text: string,
  options?: { urgent?: boolean },
): void {
  const pane = place?.closest('[data-pane-id]')
  const holder = document.activeElement
  // On a phone nothing has the keyboard for most of the time.
  const isThere =
    holder === document.body ? pane?.matches('[data-pane-focused="true"]') : pane?.contains(holder)
  const name = isThere ? '' : pane?.getAttribute('aria-label')
  announce(name ? `${name}: ${text}` : text, options)
}

import { announce } from '@/platform/announcer.ts'

/** Announces a text to screen readers. If the person is in another pane, adds the name of the pane from which the text comes. */
export function announceFromPane(
  place: Element | null | undefined,
  text: string,
  options?: { urgent?: boolean },
): void {
  const pane = place?.closest('[data-pane-id]')
  const holder = document.activeElement
  // On phones nothing has the focus most of the time. The active pane counts then.
  const isThere =
    holder === document.body ? pane?.matches('[data-pane-focused="true"]') : pane?.contains(holder)
  const name = isThere ? '' : pane?.getAttribute('aria-label')
  announce(name ? `${name}: ${text}` : text, options)
}

import { announce } from '@/platform/announcer.ts'

/** Announces a text to screen readers, with the pane's name unless the person is in that pane. */
export function announceFromPane(
  place: Element | null | undefined,
  text: string,
  options?: { urgent?: boolean },
): void {
  const pane = place?.closest('[data-pane-id]')
  const holder = document.activeElement
  // On phones nothing is focused most of the time, so use the active pane.
  const isThere =
    holder === document.body ? pane?.matches('[data-pane-focused="true"]') : pane?.contains(holder)
  const name = isThere ? '' : pane?.getAttribute('aria-label')
  announce(name ? `${name}: ${text}` : text, options)
}

import { announce } from '@/platform/announcer.ts'

/** Beside several agents one must hear which of them it is; only in the pane where somebody works that goes without saying. */
export function announceFromPane(
  place: Element | null | undefined,
  text: string,
  options?: { urgent?: boolean },
): void {
  const pane = place?.closest('[data-pane-id]')
  const name = pane?.contains(document.activeElement) ? '' : pane?.getAttribute('aria-label')
  announce(name ? `${name}: ${text}` : text, options)
}

import { useEventListener } from '@vueuse/core'
import { isPageLevelTarget } from '@/commands/shortcuts/scope-resolution.ts'

const INBOX = '[data-shortcut-scope="inbox"][tabindex]'
const PLACES = `[data-shortcut-pane], [role="dialog"], ${INBOX}`
/** Here a button need not belong to what the person works with. */
const LOOSE = '.velmora-toast-overlay, .velmora-inbox-overlay'
/** The list of messages keeps the keyboard when the last one goes with its button. */
const isEmptyList = (target: EventTarget | null) =>
  target instanceof Element && target.matches('.velmora-toast-overlay:not(:has(li))')
const isThere = (place: Element | null) => !!place?.isConnected && place.checkVisibility()
function findPlaceInUse(): HTMLElement | null {
  const inbox = document.querySelector<HTMLElement>(INBOX)
  return isThere(inbox) ? inbox : document.querySelector<HTMLElement>('[data-pane-focused="true"]')
}

/**
 * A button that was pressed may go away and take the keyboard with it. The next key is then heard where the button stood,
 * or else in what the person works with. Until then nothing moves, so that Tab still goes on from there.
 */
export function useKeepKeyboard(): void {
  let lost: { holder: HTMLElement | null; place: HTMLElement | null; isLoose: boolean } | null = null
  useEventListener(document, 'focusin', () => (lost = null))
  useEventListener(document, 'focusout', ({ relatedTarget, target }) => {
    if (relatedTarget || !(target instanceof HTMLElement)) return
    const place = target.closest<HTMLElement>(PLACES)
    const isLoose = !place && target.closest(LOOSE) !== null
    lost = { holder: target, place, isLoose }
  })
  useEventListener(
    window,
    'keydown',
    (event: KeyboardEvent) => {
      if (event.key === 'Tab') return
      if (isEmptyList(event.target)) lost = { holder: null, place: null, isLoose: true }
      else if (!isPageLevelTarget(event.target)) return
      if (!lost) return
      const { holder, isLoose } = lost
      // Who pressed beside everything wants the keyboard nowhere.
      if (holder && isThere(holder) && !holder.matches(':disabled')) return
      const place = isLoose ? findPlaceInUse() : lost.place
      if (!place || !isThere(place)) return
      place.focus({ preventScroll: true })
      if (document.activeElement !== place) return
      event.stopImmediatePropagation()
      if (!place.dispatchEvent(new KeyboardEvent('keydown', event))) event.preventDefault()
    },
    { capture: true },
  )
}

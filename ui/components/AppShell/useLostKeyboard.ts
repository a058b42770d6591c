import { useEventListener } from '@vueuse/core'
import { onScopeDispose } from 'vue'
import { useReturnToPane } from '@/components/Common/Keyboard/menu-focus.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Whoever took something away may know better where the keyboard goes. */
const PAUSE_MS = 150
const TOASTS = '.velmora-toast-overlay'
/** What is told when the keyboard comes to it, so that a person knows where they are. */
const PLACES = '[tabindex], [data-window-part], [aria-label], [role="dialog"], section, nav'

const isShown = (element: HTMLElement) =>
  element.isConnected && element.checkVisibility() && !element.closest('[inert]')

/**
 * A button that goes once it was pressed takes the keyboard with it, and then no key does anything and nothing is read out.
 * It stays with what lay around the button: the list, the dialog or the pane.
 */
export function useLostKeyboard(): void {
  const { requestPaneFocus } = useVelmora()
  const returnToPane = useReturnToPane()
  /** What has the keyboard, with all that lies around it, from the inside to the outside. */
  let place: WeakRef<HTMLElement>[] = []
  /** The same before the person went to a toast. */
  let beforeToast: WeakRef<HTMLElement>[] = []
  let timer: ReturnType<typeof setTimeout> | undefined

  function stayIn(around: readonly WeakRef<HTMLElement>[]): boolean {
    for (const element of around.map(known => known.deref())) {
      if (!element || !isShown(element) || element.closest(TOASTS) || !element.matches(PLACES)) continue
      const { paneId } = element.dataset
      if (paneId && element.matches('section')) {
        requestPaneFocus(paneId)
        return true
      }
      if (element.tabIndex < 0) element.tabIndex = -1
      element.focus({ preventScroll: true })
      if (document.activeElement === element) return true
    }
    return false
  }

  function findPlace(): void {
    if (stayIn(place) || stayIn(beforeToast)) return
    returnToPane()
    // An empty pane takes nothing; the explorer is always there.
    setTimeout(() => {
      if (document.activeElement === document.body)
        document
          .querySelector<HTMLElement>('[data-explorer-panel]:not([inert]) [role="treeitem"][tabindex="0"]')
          ?.focus()
    }, PAUSE_MS)
  }

  /** Looks again while a button is only out of use, or a toast is on its way out. */
  function look(wasOutOfUse = false): void {
    clearTimeout(timer)
    timer = setTimeout(() => {
      const active = document.activeElement
      if (active?.matches(TOASTS)) {
        if (active.querySelector('li')) look()
        else findPlace()
        return
      }
      if (active !== document.body || !document.hasFocus()) return
      const holder = place[0]?.deref()
      if (!holder || !isShown(holder)) findPlace()
      else if (holder.matches(':disabled')) look(true)
      // Else somebody has pressed beside it.
      else if (wasOutOfUse) holder.focus({ preventScroll: true })
    }, PAUSE_MS)
  }

  useEventListener(document, 'focusin', ({ target }) => {
    place = []
    for (let element = target as HTMLElement | null; element; element = element.parentElement)
      place.push(new WeakRef(element))
    if (!(target as Element).closest(TOASTS)) beforeToast = place
    else if ((target as Element).matches(TOASTS)) look()
  })
  useEventListener(document, 'focusout', ({ relatedTarget }) => !relatedTarget && look())
  onScopeDispose(() => clearTimeout(timer))
}

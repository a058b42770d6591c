import { useEventListener } from '@vueuse/core'
import { watch } from 'vue'
import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'
import { isInPane } from '@/commands/shortcuts/pane-keyboard.ts'
import { findTab } from '@/model/workspace/tabs/tab-lookup.ts'
import { getPreferredPaneId } from '@/model/workspace/tabs/tabs.ts'
import { canHoldFocus, isInSight } from '@/platform/editor-focus.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { shownPane } from '@/store/workspace/base/shown-pane.ts'
import { hasOpenDialog } from '../Kit/open-layers.ts'
import { onGuestFocus } from './guest-focus.ts'

/**
 * What lies over the workspace for a while, or in it as long as a name is written; a pane there is a place to work like any
 * other.
 */
const LAYERS =
  '[data-dismissable-layer], [role="dialog"]:not([data-glance-host], [data-pane-overlay-type]), [role="alertdialog"], [role="menu"], [data-inbox-overlay], [data-name-field], [data-landing], .velmora-toast-overlay'
/** The inbox lies there like a page. */
const INBOX_LIST = '[data-shortcut-scope="inbox"][tabindex]'
const OPEN_DIALOGS = `:is([role="dialog"], [role="alertdialog"]):not([inert], [data-glance-host], [data-pane-overlay-type]), ${INBOX_LIST}`
export const RAIL = '[data-shortcut-scope="aiRailPane"]'
const REQUEST = '[data-shortcut-scope="aiPendingInput"]'

const BUTTONS = 'button, a, [role="button"]'
/** Their rows are walked through by keys, and named there. */
const LISTS = '[role="tree"], [data-row-list]'
/** Who writes there only pressed a button on the way. */
const WRITING = '[data-shortcut-scope="aiPane"], [data-shortcut-scope="terminalPane"]'
/** A button that adds something to the text beside it. */
export const ADDS_TO_TEXT = '[data-adds-to-text]'
/** Comments and cards have headers, too. */
const PANE_HEADER = '.pane-body > header'
/** Pressed once more it closes its menu, and has the keyboard only by that. */
const CLOSED_MENU = '[aria-haspopup="menu"][aria-expanded="false"]'
/** Whether the person worked there, in the explorer, with the assistant or in that pane. */
function isPlaceToWork(place: HTMLElement, paneId: string): boolean {
  if (place.closest(LISTS)) return true
  if (place.isContentEditable && place.closest(RAIL)) return true
  // What an agent asks is answered by its buttons.
  if (place.closest(REQUEST)) return true
  const pane = place.closest<HTMLElement>('[data-pane-id]')
  if (pane?.dataset.paneId !== paneId || place === pane || place.closest(PANE_HEADER)) return false
  if (place.matches(ADDS_TO_TEXT)) return false
  return !(place.matches(BUTTONS) && pane.querySelector(WRITING))
}

/** Where the person last was outside of menus and dialogs. */
let findPlace = (): HTMLElement | null => null
/** And in each dialog and page over the workspace. */
const placesInDialogs = new WeakMap<Element, HTMLElement>()
/** The last wish of a pane for the keyboard, and the pane turned to last, when they went into a menu or dialog. */
let atLeaving: (object | null)[] = [null, null]
const findLatest = () => [useVelmora().state.paneFocusRequest, shownPane.value]
let placeAtLeaving: HTMLElement | null = null
/** The kit gives the keyboard back to what opened a dialog, but a button beside the panes has no use for it. */
const isIdleOpener = (holder: Element) =>
  holder === placeAtLeaving && holder.matches(BUTTONS) && !holder.closest(`[data-pane-id], ${LISTS}`)
function noteLeaving(): void {
  atLeaving = findLatest()
  placeAtLeaving = findPlace()
}
/** They turned to no pane since, not even to the one that was in use. */
const isUnmoved = () => findLatest().every((latest, index) => !latest || latest === atLeaving[index])
/** Who writes to a thread beside the inbox's list goes on there. */
const findInbox = (place: HTMLElement) =>
  isEditableElement(place) ? place.closest('[data-inbox-overlay]')?.querySelector(INBOX_LIST) : null
let isWatching = false

/** A row that is called otherwise may be another one by then: its list knows which has come in its place. */
function rememberPlace(place: HTMLElement): () => HTMLElement {
  const tree = place.closest('[role="tree"]')
  return () =>
    place.isConnected ? place : (tree?.querySelector<HTMLElement>('[role="treeitem"][tabindex="0"]') ?? place)
}

function watchPlaces(): void {
  if (isWatching) return
  isWatching = true
  let isInLayer = false
  document.addEventListener('focusin', ({ target }) => {
    if (!(target instanceof HTMLElement)) return
    const wasInLayer = isInLayer
    isInLayer = target.closest(LAYERS) !== null
    const dialog = target.closest(OPEN_DIALOGS) ?? findInbox(target)
    if (dialog) placesInDialogs.set(dialog, target)
    if (!isInLayer) findPlace = rememberPlace(target)
    else if (!wasInLayer) noteLeaving()
  })
  onGuestFocus(frame => {
    isInLayer = false
    findPlace = () => frame
  })
}

/** The inbox may be open since the window is, and nobody was in it yet: it begins at the row that is selected. */
const findPlaceIn = (dialog: HTMLElement) =>
  placesInDialogs.get(dialog) ??
  (dialog.matches(INBOX_LIST)
    ? (dialog.querySelector<HTMLElement>('[data-inbox-key][tabindex="0"]') ?? dialog)
    : null)
/** A dialog or page that is still open goes on where the person was in it. */
function returnToDialog(): boolean {
  const dialogs = [...document.querySelectorAll<HTMLElement>(OPEN_DIALOGS)]
  const dialog = dialogs.findLast(one => findPlaceIn(one) && canHoldFocus(one))
  if (!dialog) return false
  const place = findPlaceIn(dialog)!
  ;(canHoldFocus(place) ? place : dialog).focus({ preventScroll: true })
  return true
}

/** The pane in use, which may lie over the workspace. */
function usePaneInFront(): () => string | null {
  const { state, activePaneId } = useVelmora()
  return () => {
    const over = state.focusedTransientTabId && findTab(state, state.focusedTransientTabId)
    return (over && getPreferredPaneId(state, over)) || activePaneId.value
  }
}

/**
 * Gives the keyboard back once what had it has gone, unless something else took it: to where the person came from if they
 * opened no pane since, else to the active pane.
 */
export function useReturnAtOnce(): () => void {
  const { requestPaneFocus } = useVelmora()
  const findPaneInFront = usePaneInFront()
  watchPlaces()
  return () => {
    const paneId = findPaneInFront()
    const holder = document.activeElement
    const isTaken = holder && !holder.matches('body, [data-landing]') && isInSight(holder)
    if (isTaken && !isIdleOpener(holder) && !holder.matches(CLOSED_MENU)) return
    if (returnToDialog()) return
    const place = findPlace()
    if (place && canHoldFocus(place) && (!paneId || (isUnmoved() && isPlaceToWork(place, paneId))))
      place.focus({ preventScroll: true })
    else if (paneId) requestPaneFocus(paneId)
    // A tab without panes has its own place for the keyboard.
    else
      [...document.querySelectorAll<HTMLElement>('[data-pane-focus-target]')]
        .find(canHoldFocus)
        ?.focus({ preventScroll: true })
  }
}
/** The same for what is only going away, and is still there. */
export function useReturnToPane(): () => void {
  const returnAtOnce = useReturnAtOnce()
  return () => {
    returning++
    setTimeout(() => {
      returning--
      returnAtOnce()
    })
  }
}
let returning = 0
/** A quick hand may be heard before that. */
export const isReturningToPane = (): boolean => returning > 0

/**
 * A project was added: once no dialog has the keyboard, it goes to the explorer, which shows that project. Who left a sentence
 * for that goes on with it.
 */
export function continueInExplorer(): void {
  const left = findPlace()
  if (left?.matches('textarea, [contenteditable="true"]') && canHoldFocus(left)) {
    const words = 'value' in left ? String(left.value) : left.textContent
    if (words?.trim()) return
  }
  // Panels that aren't shown keep their trees.
  const place = '[data-explorer-panel]:not([inert]) [role="treeitem"][tabindex="0"]'
  findPlace = () => document.querySelector<HTMLElement>(place)
  // The tab that came to the front with it has asked before.
  noteLeaving()
}

/** For dialogs, and menus beside the panes: the keyboard goes back to where the person worked, not to what opened them. */
export function useFocusAfterMenu(): { onCloseAutoFocus: (event: Event) => void } {
  const returnToPane = useReturnToPane()
  return {
    onCloseAutoFocus(event) {
      // A dialog that asked something goes on where the person was in it.
      if (hasOpenDialog()) return
      event.preventDefault()
      returnToPane()
    },
  }
}

const OPENERS = '[data-pane-open], .pane-open-target'
const EXPLORER = '[data-explorer-panel], [data-explorer-drag-region]'
/** Small windows count as such, too. */
const MENU = ':is([role="menu"], [data-reka-popper-content-wrapper] > [role="dialog"])'
/** A button elsewhere only leads to its menu: who pressed it works on where they were. */
const PLACES = `[data-pane-id], [role="dialog"], [role="tree"], ${RAIL}, [data-inbox-overlay]`
/** A pane that takes longer has come by itself. */
const OPENING_MS = 1000
/** What was in front already is so by then. */
const IN_FRONT_MS = 150

/**
 * Who opens a pane from a menu or the explorer goes on in that pane. A new one takes the keyboard by itself; one that was
 * open before has to be asked, and a menu gives the keyboard back to what it was opened on.
 */
export function useKeyboardForOpenedPanes(): void {
  const { requestPaneFocus } = useVelmora()
  const findPaneInFront = usePaneInFront()
  const request = (paneId: string | null) => paneId && requestPaneFocus(paneId)
  const returnToPane = useReturnToPane()
  let chosen: Element | null = null
  let isPressedBeside = false
  const listen = (type: string, hear: (event: Event) => void) =>
    useEventListener(document, type, hear, { capture: true })

  listen('click', ({ target }) => {
    chosen = (target as Element).closest(OPENERS)
    // A row of a tree knows itself what it opens; until that is there, the pane in front is another one.
    if (!chosen?.closest(EXPLORER) || chosen.matches('[role="treeitem"]')) return
    const pressed = document.activeElement
    const stop = watch(
      findPaneInFront,
      paneId => paneId && !isInPane(document.activeElement, paneId) && requestPaneFocus(paneId),
      { flush: 'post' },
    )
    setTimeout(stop, OPENING_MS)
    setTimeout(() => document.activeElement === pressed && request(findPaneInFront()), IN_FRONT_MS)
  })
  listen('pointerdown', event => {
    const pressed = event.target as Element
    const opensMenu = (event as PointerEvent).button === 2 || pressed.closest('[aria-haspopup]') !== null
    if (!pressed.closest(MENU)) isPressedBeside = opensMenu && !pressed.closest(PLACES)
  })
  // Who opens the menu by key came there by key.
  listen('keydown', ({ target }) => {
    if (!(target as Element).closest(MENU)) isPressedBeside = false
  })
  // Where one of several is ticked, the next one by key is the one below it.
  listen('focusScope.autoFocusOnMount', ({ target }) =>
    setTimeout(() => {
      const menu = (target as Element).querySelector(':scope > [role="menu"]')
      const [first] = menu?.querySelectorAll('[role^="menuitem"]') ?? []
      const ticked = menu?.querySelectorAll<HTMLElement>('[role="menuitemcheckbox"][aria-checked="true"]')
      if (first?.matches('[role="menuitemcheckbox"]') && ticked?.length === 1) ticked[0]!.focus()
    }),
  )
  // The kit tells it only to whoever made the menu; here it is heard for all of them.
  listen('focusScope.autoFocusOnUnmount', event => {
    const menu = (event.target as Element).querySelector(`:scope > ${MENU}`)
    // One within another menu gives it back to that.
    const menuInUse = document.activeElement?.closest('[role="menu"]') ?? menu
    if (!menu || menuInUse !== menu) return
    if (!(chosen && menu.contains(chosen)) && isUnmoved()) {
      // What was chosen may lead on a little later, as a quote does to the prompt of its agent.
      const isOverPane = !hasOpenDialog() && findPlace()?.closest('[data-pane-id]')
      if (!isPressedBeside && !isOverPane) return
      event.preventDefault()
      return returnToPane()
    }
    event.preventDefault()
    setTimeout(() => {
      const now = document.activeElement
      const isTaken = now && !now.matches('body, [data-landing]') && !menu.contains(now) && isInSight(now)
      if (!isTaken) request(findPaneInFront())
    })
  })
}

export const CONTROLS =
  ':is(a[href], button, input, textarea, select, [tabindex]):not([tabindex="-1"], :disabled)'

/** For dialogs with something to choose: the keyboard begins there, or at what asks for it, not at the cross. */
export function useDialogFocus(): {
  onOpenAutoFocus: (event: Event) => void
  onCloseAutoFocus: (event: Event) => void
} {
  let before: Element | null = null
  const { onCloseAutoFocus } = useFocusAfterMenu()
  return {
    onCloseAutoFocus(event) {
      if (event.defaultPrevented) return
      onCloseAutoFocus(event)
      const isInField = before?.matches('input, textarea')
      if (event.defaultPrevented || !isInField || !canHoldFocus(before as HTMLElement)) return
      // The kit would mark all that stands there, and the next letter replace it.
      event.preventDefault()
      ;(before as HTMLElement).focus({ preventScroll: true })
    },
    onOpenAutoFocus(event) {
      if (event.defaultPrevented) return
      before = document.activeElement
      const dialog = event.target as HTMLElement
      const control =
        dialog.querySelector<HTMLElement>('[autofocus]:not(:disabled)') ??
        dialog.querySelector<HTMLElement>(`[data-slot="body"] ${CONTROLS}`)
      if (!control) return
      event.preventDefault()
      control.focus()
    },
  }
}

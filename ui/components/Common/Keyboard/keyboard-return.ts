import { useEventListener } from '@vueuse/core'
import { type Ref, watch } from 'vue'
import { isEditableElement, isPageLevelTarget } from '@/commands/shortcuts/scope-resolution.ts'
import { findTab } from '@/model/workspace/tabs/tab-lookup.ts'
import { getPreferredPaneId } from '@/model/workspace/tabs/tabs.ts'
import { canHoldFocus, isInSight } from '@/platform/editor-focus.ts'
import { useVelmora } from '@/store/useVelmora.ts'

// This module returns the focus after a menu or dialog was closed, or after the focused control was removed. The UI library's own
// way is turned off: it would focus the pressed button, select the text of a field, and ignore panes that have requested the
// focus meanwhile.

export const CONTROLS =
  ':is(a[href], button, input, textarea, select, [tabindex]):not([tabindex="-1"], :disabled)'
const RAIL = '[data-shortcut-scope="aiRailPane"]'
const NOTICES = '.velmora-toast-overlay'
const DIALOGS = '[data-dismissable-layer], [role="dialog"]:not([data-glance-host], [data-pane-overlay-type])'
/** Placeholder that has the focus while a view is being opened (see `landing.ts`). */
const LANDING = '[data-landing]'
/** Elements that have the focus only while they are open. Then it returns to the element that had it before. */
const LAYERS = `${DIALOGS}, ${NOTICES}, ${LANDING}, [data-inbox-overlay], [data-name-field]`
/** Buttons that return the focus after they were pressed with the pointer. A button that was reached by keyboard keeps it. */
const BUTTONS = ':is(button, a, [role="button"], [role="tab"]):not([role="combobox"], :focus-visible)'
/** Areas to which the focus returns if it was inside them. */
const AREAS = `[data-pane-id], ${RAIL}, [role="tree"], ${DIALOGS}`

interface Place {
  element: HTMLElement | null
  /** The areas around the element, the innermost first. Noted here, as a removed element is no longer inside them. */
  around: HTMLElement[]
  /** Previous focus, if the element is in a menu or dialog or is a pressed button. */
  origin: Place | undefined
  isPassing: boolean
  /** The last request to focus a pane when this was noted. If there is a newer one later, another view was opened since. */
  request: object | null
}
const origins = new WeakMap<Element, Place>()

function describe(element: HTMLElement | null, areas = AREAS): Place {
  const around: HTMLElement[] = []
  for (let next = element?.closest<HTMLElement>(areas); next; next = next.parentElement?.closest(areas))
    around.push(next)
  const own = element && origins.get(element)
  const layer = element?.closest(LAYERS)
  return {
    element,
    around,
    origin: own ?? (layer ? origins.get(layer) : undefined),
    isPassing: !!own,
    request: useVelmora().state.paneFocusRequest,
  }
}
function noteOrigin(target: HTMLElement, from: HTMLElement | null): void {
  const layer = target.closest(LAYERS)
  if (!layer || layer.contains(from)) {
    if (target.matches(BUTTONS)) origins.set(target, (from && origins.get(from)) ?? describe(from))
    else if (target !== layer) origins.delete(target)
    return
  }
  // When a second dialog closes, the focus returns to the first one. The first one keeps its own origin then.
  const isOpening = from ? from.matches(LANDING) || !from.closest(LAYERS) : !layer.matches(DIALOGS)
  if (isOpening || !origins.has(layer)) origins.set(layer, describe(from))
}

/** Focuses the active pane, or a pane that is shown above it. */
function focusPaneInFront(): void {
  const { activePaneId, requestPaneFocus, state } = useVelmora()
  const over = state.focusedTransientTabId && findTab(state, state.focusedTransientTabId)
  const paneId = (over && getPreferredPaneId(state, over)) || activePaneId.value
  if (paneId) return requestPaneFocus(paneId)
  const targets = [...document.querySelectorAll<HTMLElement>('[data-pane-focus-target]')]
  targets.find(canHoldFocus)?.focus({ preventScroll: true })
}
function focusArea(area: HTMLElement | undefined): void {
  const { railComposerFocusPending, requestPaneFocus } = useVelmora()
  const row = area?.matches('[role="tree"]') && area.querySelector('[role="treeitem"][tabindex="0"]')
  const stop = (row || area) as HTMLElement | undefined
  if (area?.matches(RAIL)) railComposerFocusPending.value = true
  else if (area?.dataset.paneId) requestPaneFocus(area.dataset.paneId)
  else if (stop && canHoldFocus(stop)) stop.focus({ preventScroll: true })
  else focusPaneInFront()
}

/** An area that has the focus only because the focused control in it was removed. */
let refuge: Element | undefined
/** Whether the focus is nowhere in particular, so that a field that has just become ready may take it. */
export const isKeyboardFree = (): boolean =>
  isPageLevelTarget(document.activeElement) || document.activeElement === refuge

/** A tab that the person has left. The focus would select it again. */
const LEFT_TAB = '[role="tab"][aria-selected="false"]'
const mayStay = ({ element, isPassing }: Place) =>
  !!element && !isPassing && canHoldFocus(element) && !element.matches(LEFT_TAB)
function returnFrom(lost: Place): void {
  const { requestPaneFocus, state, visiblePaneIds } = useVelmora()
  const way = [lost]
  for (let place = lost; place.origin && !mayStay(place); way.push(place)) place = place.origin
  const asked = state.paneFocusRequest
  const isNewer = way.some(({ request }) => request !== asked)
  if (asked && isNewer && visiblePaneIds.value.has(asked.paneId)) return requestPaneFocus(asked.paneId)

  const last = way.at(-1)!
  const area = way.flatMap(({ around }) => around).find(isInSight)
  const isThere = last.element !== area && (!area || area.contains(last.element))
  if (mayStay(last) && isThere) return last.element!.focus({ preventScroll: true })
  refuge = area
  focusArea(area)
}

/**
 * Moves the focus back as soon as a view closes that stays on the page. The browser would take it from a hidden or inert element
 * only at the next frame, and letters typed before that would be lost.
 */
export function useKeyboardReturnOnClose(
  view: Readonly<Ref<HTMLElement | null>>,
  isOpen: () => boolean,
): void {
  const handleChange = (isNowOpen: boolean) => {
    const { activeElement } = document
    if (!isNowOpen && view.value?.contains(activeElement)) returnFrom(describe(activeElement as HTMLElement))
  }
  // The view must be hidden already, or the focus could return into it.
  watch(isOpen, handleChange, { flush: 'post' })
}

const TAKES_FOCUS =
  ':is(a[href], button, input, textarea, select, [tabindex], [contenteditable], [draggable="true"]):not([data-explorer-tree-scroll])'
/**
 * A press on an empty place of the window takes the focus from no text field, because the next letters would be lost or, in the
 * explorer, open the row that begins with them. Only a name that is being edited loses it, which ends the editing.
 */
function keepWriting(event: MouseEvent): void {
  const { activeElement } = document
  const isEmptyPlace = !(event.target as Element).closest(TAKES_FOCUS)
  if (isEmptyPlace && isEditableElement(activeElement) && !activeElement!.closest('[data-name-field]'))
    event.preventDefault()
}

/** Moves the focus back when it is lost. While the page's body has it, few shortcuts work. */
export function useKeyboardReturn(): void {
  // Disable the UI library's own way of returning the focus.
  useEventListener(document, 'focusScope.autoFocusOnUnmount', event => event.preventDefault(), {
    capture: true,
  })
  useEventListener(document, 'mousedown', keepWriting)
  // A menu that was opened by key passes the focus on to its first entry as soon as it gets it, which is before `focusin`.
  useEventListener(
    document,
    'focus',
    event => {
      const target = event.target as HTMLElement
      noteOrigin(target, event.relatedTarget as HTMLElement | null)
      // When a toast is removed, the list of toasts takes the focus. Return it from there.
      if (target.matches(NOTICES)) returnFrom(describe(target))
    },
    { capture: true },
  )
  useEventListener(document, 'focusout', ({ relatedTarget, target }) => {
    if (relatedTarget || !(target instanceof HTMLElement)) return
    const place = describe(target, origins.has(target) ? AREAS : `${AREAS}, [tabindex]`)
    // If the person presses outside a menu to close it, the focus stays where they pressed. Dialogs don't lose the focus that
    // way.
    setTimeout(() => {
      const isLeft = canHoldFocus(target) && !target.closest(DIALOGS)
      if (isPageLevelTarget(document.activeElement) && !isLeft) returnFrom(place)
    })
  })
}

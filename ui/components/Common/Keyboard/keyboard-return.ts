import { useEventListener } from '@vueuse/core'
import { isPageLevelTarget } from '@/commands/shortcuts/scope-resolution.ts'
import { findTab } from '@/model/workspace/tabs/tab-lookup.ts'
import { getPreferredPaneId } from '@/model/workspace/tabs/tabs.ts'
import { canHoldFocus, isInSight } from '@/platform/editor-focus.ts'
import { useVelmora } from '@/store/useVelmora.ts'

// Where the focus goes once a menu or dialog closes, or the control that had it has gone. The kit would give it to the button that
// was pressed, select the whole text of a field, and overrule a pane that was asked to take it meanwhile.

export const CONTROLS =
  ':is(a[href], button, input, textarea, select, [tabindex]):not([tabindex="-1"], :disabled)'
const RAIL = '[data-shortcut-scope="aiRailPane"]'
const NOTICES = '.velmora-toast-overlay'
const DIALOGS = '[data-dismissable-layer], [role="dialog"]:not([data-glance-host], [data-pane-overlay-type])'
/** Has the focus until what somebody opens can take it (`landing.ts`). */
const LANDING = '[data-landing]'
/** These have the focus for a while, and lead back to where it came from. */
const LAYERS = `${DIALOGS}, ${NOTICES}, ${LANDING}, [data-inbox-overlay], [data-name-field]`
/** A button pressed with the pointer leads back, too. On a button that was reached by key people go on. */
const BUTTONS = ':is(button, a, [role="button"], [role="tab"]):not([role="combobox"], :focus-visible)'
/** A press in one of these means that place, wherever the focus was before. */
const AREAS = `[data-pane-id], ${RAIL}, [role="tree"], ${DIALOGS}`

interface Place {
  element: HTMLElement | null
  /** What lies around the element, from the inside out: once removed it no longer tells. */
  around: HTMLElement[]
  /** Where the focus was before it came to this layer or pressed button. */
  origin: Place | undefined
  isPassing: boolean
  /** A newer request means that something else was opened since. */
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
  // A dialog also gets the focus back from a second one above it, which says nothing about how the first was opened.
  const isOpening = from ? from.matches(LANDING) || !from.closest(LAYERS) : !layer.matches(DIALOGS)
  if (isOpening || !origins.has(layer)) origins.set(layer, describe(from))
}

/** The active pane, or the one that lies over the workspace. */
function focusPaneInFront(): void {
  const { activePaneId, requestPaneFocus, state } = useVelmora()
  const over = state.focusedTransientTabId && findTab(state, state.focusedTransientTabId)
  const paneId = (over && getPreferredPaneId(state, over)) || activePaneId.value
  if (paneId) return requestPaneFocus(paneId)
  // A tab without panes.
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

/** Has the focus only because a control in it has gone. */
let refuge: Element | undefined
/** Whether nobody uses the keyboard just now, so that a field that has become ready may take it. */
export const isKeyboardFree = (): boolean =>
  isPageLevelTarget(document.activeElement) || document.activeElement === refuge

const mayStay = ({ element, isPassing }: Place) => !!element && !isPassing && canHoldFocus(element)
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

/** Gives the focus back, and keeps it from staying on the body, where hardly a key has a meaning. */
export function useKeyboardReturn(): void {
  // The kit's own way back.
  useEventListener(document, 'focusScope.autoFocusOnUnmount', event => event.preventDefault(), {
    capture: true,
  })
  useEventListener(document, 'focusin', event => {
    const target = event.target as HTMLElement
    noteOrigin(target, event.relatedTarget as HTMLElement | null)
    // The list of notices takes the focus when a notice goes.
    if (target.matches(NOTICES)) returnFrom(describe(target))
  })
  useEventListener(document, 'focusout', ({ relatedTarget, target }) => {
    if (relatedTarget || !(target instanceof HTMLElement)) return
    const place = describe(target, origins.has(target) ? AREAS : `${AREAS}, [tabindex]`)
    // The press that closes a menu takes the focus, too; a dialog keeps it whatever is pressed beside.
    setTimeout(() => {
      const isLeft = canHoldFocus(target) && !target.closest(DIALOGS)
      if (isPageLevelTarget(document.activeElement) && !isLeft) returnFrom(place)
    })
  })
}

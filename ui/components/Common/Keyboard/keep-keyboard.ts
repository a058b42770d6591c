import { useEventListener } from '@vueuse/core'
import { isEditableElement, isPageLevelTarget } from '@/commands/shortcuts/scope-resolution.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { hasOpenLayer } from '../Kit/open-layers.ts'
import { canHoldFocus } from '@/platform/editor-focus.ts'
import { CONTROLS, isReturningToPane, RAIL, useReturnAtOnce, useReturnToPane } from './menu-focus.ts'

/** What takes the keyboard by itself once something has closed has done so by then. */
const SETTLE_MS = 100
const MESSAGES = '.velmora-toast-overlay'
/** Neither the list of messages nor what lies around it has a use for the keyboard. */
const AROUND_MESSAGES = `${MESSAGES}, :has(> ${MESSAGES})`
/** The list takes the keyboard when one of them goes, also the last. */
const NO_MESSAGES = `${MESSAGES}:not(:has([data-state="open"]))`

interface Loss {
  holder: HTMLElement
  /** It was taken from it; nobody pressed beside everything. */
  isTaken: boolean
  /** What lay around it and can have the keyboard, from the inside out. */
  around: HTMLElement[]
  isInRail: boolean
  /** Where it stood, also once it has gone. */
  gap: Range
}
function describeLoss(holder: HTMLElement): Loss {
  const around: HTMLElement[] = []
  for (let element = holder.parentElement; element; element = element.parentElement)
    if (element.hasAttribute('tabindex') && !element.matches(AROUND_MESSAGES)) around.push(element)
  const gap = document.createRange()
  gap.setStartBefore(holder)
  gap.collapse(true)
  return { holder, isTaken: !canHoldFocus(holder), around, isInRail: holder.closest(RAIL) !== null, gap }
}

/** Where the keyboard went instead, and from where Tab goes on. */
let refuge: { place: HTMLElement; gap: Range } | null = null

/** Nobody uses it: it is nowhere, or was only put somewhere as what had it has gone. */
export const isKeyboardFree = (): boolean =>
  isPageLevelTarget(document.activeElement) || document.activeElement === refuge?.place

/**
 * The keyboard is never nowhere: when what had it has gone, is hidden or off, and nothing else takes it, it goes to the
 * sentence that was left for a button, else to what lay around, else to where the person worked. What was only off for a
 * moment gets it back. Who pressed beside everything wants it nowhere.
 */
export function useKeepKeyboard(): void {
  const { isRailViewShown, railComposerFocusPending, requestPaneFocus } = useVelmora()
  const returnToPane = useReturnToPane()
  const returnAtOnce = useReturnAtOnce()
  let lost: Loss | null = null
  /** A press beside a menu only closes that. */
  let hasClosedLayer = false
  let timer: ReturnType<typeof setTimeout> | undefined
  const whenOn = new MutationObserver(() => {
    const holder = awaited
    if (!holder || !canHoldFocus(holder)) return
    forget()
    holder.focus({ preventScroll: true })
  })
  let awaited: HTMLElement | null = null
  function forget(): void {
    awaited = null
    whenOn.disconnect()
  }

  function settleSoon(): void {
    clearTimeout(timer)
    timer = setTimeout(settle, SETTLE_MS)
  }
  function settle(): void {
    if (!lost || !isPageLevelTarget(document.activeElement) || !document.hasFocus()) return
    // It may have been off for less than a moment.
    if (lost.isTaken || !canHoldFocus(lost.holder)) recover(lost)
    else if (hasClosedLayer) returnAtOnce()
  }
  function recover({ around, gap, holder, isInRail }: Loss): void {
    lost = null
    if (isReturningToPane()) return returnAtOnce()
    const meant = holder
    if (canHoldFocus(meant)) return meant.focus({ preventScroll: true })
    const place = around.find(canHoldFocus)
    if (!place && isInRail && isRailViewShown('ai')) return void (railComposerFocusPending.value = true)
    if (!place) return returnAtOnce()
    refuge = { place, gap }
    const isOff = meant.isConnected && meant.checkVisibility()
    const { paneId } = place.dataset
    if (paneId && !isOff) return requestPaneFocus(paneId)
    place.focus({ preventScroll: true })
    if (!isOff) return
    awaited = meant
    for (const element of [meant, meant.closest('fieldset')])
      if (element) whenOn.observe(element, { attributeFilter: ['disabled', 'contenteditable'] })
  }
  /** A quick hand is heard where the keyboard is about to be. */
  function hearEarly(): void {
    clearTimeout(timer)
    settle()
  }
  function goOnFrom({ gap, place }: NonNullable<typeof refuge>, event: KeyboardEvent): void {
    const controls = [...place.querySelectorAll<HTMLElement>(CONTROLS)].filter(canHoldFocus)
    const isAfter = (control: HTMLElement) => gap.comparePoint(control, 0) > 0
    const next = event.shiftKey ? controls.findLast(control => !isAfter(control)) : controls.find(isAfter)
    if (!next) return
    event.preventDefault()
    next.focus()
  }

  /** The list has the keyboard a moment before the message goes. */
  function leaveMessages(): void {
    const { activeElement: list } = document
    if (!(list instanceof HTMLElement) || !list.matches(NO_MESSAGES)) return
    list.blur()
    returnToPane()
  }

  useEventListener(document, 'focusin', ({ target }) => {
    lost = null
    if (target !== refuge?.place) forget()
    if ((target as Element).matches(MESSAGES)) setTimeout(leaveMessages)
  })
  useEventListener(document, 'focusout', ({ relatedTarget, target }) => {
    if (relatedTarget || !(target instanceof HTMLElement)) return
    lost = describeLoss(target)
    settleSoon()
  })
  useEventListener(window, 'pointerdown', () => (hasClosedLayer = hasOpenLayer()), { capture: true })
  // What had it may have gone while the person was in another window.
  useEventListener(window, 'focus', settleSoon)
  useEventListener(
    window,
    'keydown',
    event => {
      // The keys that follow aren't meant for a button that may come back.
      if (awaited && !isEditableElement(awaited)) forget()
      if (lost && isPageLevelTarget(event.target)) return hearEarly()
      const isTab = event.key === 'Tab' && !event.ctrlKey && !event.altKey
      if (isTab && refuge && event.target === refuge.place) goOnFrom(refuge, event)
    },
    { capture: true },
  )
}

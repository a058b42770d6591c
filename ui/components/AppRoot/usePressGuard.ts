import { useEventListener } from '@vueuse/core'
import { onScopeDispose } from 'vue'
import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'
import { isAtField } from '@/platform/hand.ts'
import {
  comeInPlaceOf,
  findControl,
  findPlace,
  hasNewWords,
  isToggle,
  meaningOf,
  nameOf,
  ROWS,
  subjectOf,
} from './pressed-control.ts'
import { createKnownPlaces, isGoneFrom } from './known-places.ts'
import { watchRecentChanges } from './recent-changes.ts'

/** So long a hand still goes for what its eyes saw before. */
const UNSEEN_MS = 450
/** What asks something grave has to be read, too. */
const UNREAD_MS = 1000
/** What somebody's own press, command or turn of the wheel does at once is no surprise. */
const OWN_MS = 200
const SCROLL_MS = 500
/** And what it moves has arrived by then. */
const SETTLED_MS = 400
/** One that was closed fades first. */
const CLOSED_MS = 1500
/** A dialog that was asked for may take a while. */
const AWAITED_MS = 500
/** Who presses again sooner means what was there the first time. */
const AGAIN_MS = 750
/** And this soon, one press by a trembling finger. Somebody who works down a list is slower. */
const DOUBLE_MS = 500
/** After that a press has nothing to do with the one before it at the same place. */
const SERIES_MS = 3000
/** So far a hand moves that holds still, and two taps of a thumb are apart. */
const TREMBLE_PX = 4
const NEAR_PX = 12
/** Who presses near the edge of what moved a little may have meant it. */
const EDGE_PX = 8

/** A component only says that what it asks is grave. */
const GRAVE = '[data-grave]'
/** Or that a button goes along with the hand, and says what it does there. */
const BY_HAND = '[data-by-hand]'
/** A list that knows where its rows stood leads a press to the one that was meant. */
const LEADS = '[data-leads-presses]'
const DIALOGS = '[role="dialog"], [role="alertdialog"]'
/** What they lie over is still there when they have gone. */
const BACKDROP = '[data-slot="overlay"]'
const COVERS = `${DIALOGS}, ${BACKDROP}`
/** They lie over what stood there, and come when somebody asks for them. */
const LAYERS = '[data-dismissable-layer]'
/** So do notices, which come by themselves. */
const TOASTS = '.velmora-toast-overlay'
/** They come with the pointer, into the place of a row's name. */
const ROW_BUTTON = '[data-explorer-tree-action]'

interface Press {
  control: Element | null
  place: Element | null
  name: string | null
  subject: string | undefined
  /** In a list: which row it was, in words. */
  row: string | null
  at: number
  /** When the finger came down: the window may have been busy with the press before. */
  madeAt: number
  x: number
  y: number
}

/**
 * A press does what stood under the pointer when the hand set out, or nothing: “Stop” becomes “Send”, a question opens, a row
 * slides. What is there by now the person sees before the next press, which always counts.
 */
export function usePressGuard(): void {
  let acts: { from: number; until: number }[] = []
  const isOwn = (at: number) => acts.some(({ from, until }) => at >= from && at <= until)
  let actAt = -Infinity
  function noteAct(ms = OWN_MS): void {
    const from = (actAt = performance.now())
    acts = [...acts.filter(({ until }) => from - until < 1000), { from, until: from + ms }]
    places.startAgain(from + Math.max(ms, SETTLED_MS))
  }
  const places = createKnownPlaces()
  const changes = watchRecentChanges(places.noteChange)
  onScopeDispose(() => {
    changes.end()
    places.end()
  })

  let [x, y, movedAt] = [NaN, NaN, -Infinity]
  /** What is under the pointer, and since when if it came there by itself. */
  let under: Element | null = null
  let target: Element | null = null
  let row: HTMLElement | null = null
  let slidAt = -Infinity
  /** The row whose name stood where one of its buttons has come with the pointer. */
  let meantRow: HTMLElement | null = null

  let last: Press = {
    control: null,
    place: null,
    name: null,
    subject: undefined,
    row: null,
    at: -Infinity,
    madeAt: -Infinity,
    x: 0,
    y: 0,
  }
  let former = last
  /** The first one of a double click. */
  let first = last
  let isByFinger = false
  let isLeftOut = false
  let wasLeftOut = false

  const isSamePlace = (one: Press, other: Press) => Math.hypot(one.x - other.x, one.y - other.y) <= NEAR_PX
  /** The hand has stayed there, and presses the same. */
  const isOnceMore = ({ at, name }: Press) =>
    movedAt < former.at && at - former.at < SERIES_MS && name !== null && name === former.name
  /** A second press at the same place is for what the first one met. */
  function isForFormer(now: Press): boolean {
    const since = now.madeAt - former.madeAt
    if (!isSamePlace(now, former) || !former.name || !now.name || isToggle(now.control!)) return false
    const isOtherSubject = !!former.subject && !!now.subject && former.subject !== now.subject
    if (since < DOUBLE_MS && former.row !== now.row) return true
    // The same button of another pull request looks as if the first press had done nothing.
    if (since < AGAIN_MS) return former.name !== now.name || isOtherSubject
    // What it closed is plainly gone, and the next may be closed, too.
    return isOtherSubject && isOnceMore(now) && !now.name.startsWith('Close')
  }
  /** What waits for a double click may say something else after the first. */
  function isOtherThanFirst({ detail, target, type }: MouseEvent): boolean {
    const now = findControl(target)
    if (detail === 2) return now !== first.control || (type === 'click' && nameOf(now) !== first.name)
    // Who presses a third time works down a list on purpose, but answers nothing that has opened under their finger.
    const asks = detail > 2 && now?.closest(`${LAYERS}, ${DIALOGS}, ${GRAVE}`)
    return !!asks && !asks.contains(first.control)
  }
  const isAgain = (press: Press) => isSamePlace(press, former) && press.at - former.at < SERIES_MS
  /** Nobody asks for such a question: it may follow the one that was just answered. */
  const isUnread = (press: Press) =>
    !!press.control?.closest(GRAVE) &&
    !isEditableElement(press.control) &&
    // On a phone it fills the screen for who has gone there, and they press somewhere else.
    (!isByFinger || isAgain(press)) &&
    comeInPlaceOf(press.control, changes.since(UNREAD_MS)) !== null
  /** A row shows its buttons only under the pointer: without them its place is still its own. */
  const hasLeftRow = (button: Element) => button.matches(ROW_BUTTON) && !button.closest(ROWS)
  /** Where nothing stood before, nobody meant anything else. */
  const hadAnother = (control: Element, press: Press, isOnTop = false) =>
    places
      .stoodAt(press, UNSEEN_MS)
      .some(
        other =>
          !other.contains(control) &&
          !hasLeftRow(other) &&
          meaningOf(other) !== meaningOf(control) &&
          (isOnTop || isGoneFrom(other, press)),
      )
  function isUnseen(press: Press): boolean {
    const { at, control, place } = press
    if (!control || !place) return false
    if (isUnread(press)) return true
    // Who presses once more works down a list.
    if (isOnceMore(press) || control.closest(LEADS)) return false
    if (control === under && at - slidAt < UNSEEN_MS) return true
    if (control.matches(BY_HAND)) return false
    const records = changes.since(UNSEEN_MS, isOwn)
    if (hasNewWords(control, records)) return true
    if (!isEditableElement(control)) {
      const before = comeInPlaceOf(control, records)
      if (before === 'another') return true
      if (before === 'nothing') {
        if (control.closest(DIALOGS)) return acts.every(({ from }) => at - from > UNSEEN_MS + AWAITED_MS)
        const isToast = control.closest(TOASTS) !== null
        if (!isToast && control.closest(LAYERS)) return false
        return hadAnother(control, press, isToast)
      }
      if (before) return false
    }
    return places.hasMoved(place, press, UNSEEN_MS, EDGE_PX) && hadAnother(control, press)
  }

  useEventListener(
    window,
    'pointermove',
    event => {
      if (event.pointerType === 'touch') return
      if (Math.hypot(event.clientX - x, event.clientY - y) > TREMBLE_PX) movedAt = performance.now()
      ;[x, y] = [event.clientX, event.clientY]
      places.noteHand()
    },
    { capture: true, passive: true },
  )
  /** The pointer has not gone there: where it was before is something else by now, too. */
  const hasComeBySelf = (event: MouseEvent, before: Element | null) =>
    Math.hypot(event.clientX - x, event.clientY - y) <= TREMBLE_PX &&
    findControl(document.elementFromPoint(x, y)) !== before
  useEventListener(
    window,
    'pointerover',
    event => {
      // A finger is nowhere before it presses.
      if (event.pointerType === 'touch') return
      const now = performance.now()
      const [before, rowBefore, targetBefore] = [under, row, target]
      target = event.target as Element
      under = findControl(target)
      row = target.closest<HTMLElement>(ROWS)
      if (under === before) return
      slidAt = -Infinity
      meantRow = null
      if (!under || isOwn(now) || !hasComeBySelf(event, before)) return
      if (targetBefore?.closest(COVERS) && !target.closest(COVERS) && now - actAt < CLOSED_MS) return
      if (row && row === rowBefore && under.matches(ROW_BUTTON)) {
        // At the empty end of a row they have their place: who goes there, and quickly, knows it.
        if (targetBefore !== row) [meantRow, slidAt] = [row, now]
      }
      // The pointer's own coming may show a button where none was.
      else if (before ? meaningOf(before) !== meaningOf(under) : now - movedAt > OWN_MS) slidAt = now
    },
    { capture: true, passive: true },
  )
  // What follows its end scrolls by itself.
  useEventListener(window, 'scroll', places.noteChange, { capture: true, passive: true })
  useEventListener(window, 'wheel', () => noteAct(SCROLL_MS), { capture: true, passive: true })
  // What is written in a field changes nothing that one presses.
  useEventListener(
    window,
    'keydown',
    ({ altKey, ctrlKey, key, metaKey }) => {
      if (altKey || ctrlKey || metaKey || key === 'Enter' || key === 'Escape' || !isAtField()) noteAct()
    },
    { capture: true, passive: true },
  )
  useEventListener(
    window,
    ['pointerdown', 'pointerup', 'mousedown', 'mouseup', 'click', 'auxclick', 'dblclick', 'contextmenu'],
    event => {
      const isByKey =
        event.type === 'contextmenu' ? event.button !== 2 : event.type === 'click' && event.detail === 0
      if (event.type === 'pointerdown') {
        isByFinger = (event as PointerEvent).pointerType === 'touch'
        if (isByFinger) movedAt = performance.now()
        const control = findControl(event.target)
        const press: Press = {
          control,
          place: findPlace(event.target),
          name: nameOf(control),
          subject: subjectOf(control),
          row: control?.closest(ROWS) ? meaningOf(control) : null,
          at: performance.now(),
          madeAt: event.timeStamp,
          x: event.clientX,
          y: event.clientY,
        }
        former = last
        last = press
        // By then the person has seen that the first press did nothing, but not read a question.
        wasLeftOut = isLeftOut && isAgain(press) && !isUnread(press)
        isLeftOut = !wasLeftOut && (isForFormer(press) || isUnseen(press))
        noteAct()
      } else if (isByKey) noteAct()
      else if (event.detail > 1) isLeftOut ||= (wasLeftOut && event.detail === 2) || isOtherThanFirst(event)
      else if (event.type === 'mousedown') first = last
      if (!isLeftOut || isByKey) return
      event.preventDefault()
      // Who pressed where a question has come hears where the keyboard goes instead.
      if (event.type === 'mousedown' && (event.target as Element).closest(GRAVE)) return
      event.stopImmediatePropagation()
      if (event.type === 'click') meantRow?.click()
    },
    { capture: true },
  )
}

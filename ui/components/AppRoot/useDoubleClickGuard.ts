import { useEventListener } from '@vueuse/core'
import { interactiveElementSelector } from '@/components/Common/card-click.ts'

/** So far a hand moves that holds still. */
const TREMBLE_PX = 4
/** Two taps of a thumb. */
const NEAR_PX = 12
/** Who presses later than that after something came under their pointer has seen it. */
const SEEN_MS = 600
/** The same button of another pull request looks as if nothing had happened: the rest has to be read. */
const SUBJECT_SEEN_MS = 2000
/** Who presses again sooner, and something else by then, meant what was there. */
const AGAIN_MS = 900
/** What shows only under the pointer is there by then. */
const REST_MS = 120

export const CONTROLS = `${interactiveElementSelector}, [tabindex]`
export function findControl(target: EventTarget | null): Element | null {
  if (!(target instanceof Element)) return null
  const found = target.closest(CONTROLS)
  return found instanceof HTMLLabelElement ? found.control : found
}
/** What the person read on a button. What it counts comes after a comma, and changes nothing: “Inbox, 2 unread updates”. */
export const nameOf = (control: Element | null) =>
  control instanceof HTMLButtonElement ? (control.ariaLabel?.split(',')[0] ?? control.textContent) : null

const subjectOf = (control: Element | null) =>
  control?.closest<HTMLElement>('[data-subject]')?.dataset.subject

/** What somebody pressed, by what it said then and of what. */
interface Press {
  control: Element | null
  name: string | null
  subject: string | undefined
}
const pressOn = (control: Element | null): Press => ({
  control,
  name: nameOf(control),
  subject: subjectOf(control),
})
/**
 * “Send” has become “Stop”, “Approve” “Complete”, or the next task has slid there with its own. What only opens and closes
 * does no harm.
 */
function hasBecomeOther(before: Press, { control, name, subject }: Press): boolean {
  if (before.name === null || name === null || control!.matches('[aria-expanded], [aria-pressed]'))
    return false
  return name !== before.name || (!!before.subject && !!subject && subject !== before.subject)
}

/**
 * A double click is meant for what its first click met. When that takes its row away, the second one must not press the same
 * button of the next row, which has slid under the pointer, nor the same button once it says something else. Who presses a
 * third time works down a list on purpose.
 */
export function useDoubleClickGuard(): void {
  let before = pressOn(null)
  let pressed = pressOn(null)
  let [isAgain, pressedAt, pressedX, pressedY] = [false, -Infinity, 0, 0]
  // The page hears nothing else of a press on a button that is disabled for a moment.
  useEventListener(
    window,
    'pointerdown',
    ({ clientX, clientY, target }) => {
      const now = performance.now()
      isAgain = now - pressedAt < AGAIN_MS && Math.hypot(clientX - pressedX, clientY - pressedY) <= NEAR_PX
      ;[pressedAt, pressedX, pressedY] = [now, clientX, clientY]
      ;[before, pressed] = [pressed, pressOn(findControl(target))]
    },
    { capture: true },
  )
  useEventListener(
    window,
    // The arrows of a number hear no click.
    ['mousedown', 'click', 'dblclick'],
    event => {
      const now = pressOn(findControl(event.target))
      if (event.detail !== 2 && !(event.detail === 1 && isAgain && hasBecomeOther(before, now))) return
      // What waits for a double click may say something else after the first.
      const isOther = now.control !== before.control || (event.type === 'click' && now.name !== before.name)
      if (!isOther) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    { capture: true },
  )
}

const ROWS = 'li, tr, [role="row"], [role="option"], [role="treeitem"], [role="listitem"], [data-task-card]'
/** What a button says, and of what: all rows have the same ones, and so have the entries that follow each other in one place. */
function meaningOf(control: Element | null): string | null {
  const name = nameOf(control)
  const subject = subjectOf(control)
  if (!name) return name
  // Counts and times change all the while.
  return `${name} ${control!.closest(ROWS)?.textContent ?? ''}`.replace(/\d+/g, '') + (subject ?? '')
}

/** Those of the explorer's rows come with the pointer, into the place of the name. */
const ROW_BUTTON = '[data-explorer-tree-action]'

/**
 * Who reaches for “Stop” just as it becomes “Send” doesn't mean that, nor the answer to a question that has come there: a press
 * on a button that came under a resting pointer by itself is left out until it could be seen. In a row that the person has
 * just reached, it means the row.
 */
export function useReplacedButtonGuard(): void {
  let [x, y] = [NaN, NaN]
  let button: Element | null = null
  let name: string | null = null
  let row: HTMLElement | null = null
  let under: EventTarget | null = null
  /** The row has slid there. */
  let hasRowSlid = false
  let meant: HTMLElement | null = null
  let [arrivedAt, pressedAt] = [0, 0]
  let subject: string | undefined
  let unseenUntil = -Infinity
  function rename(now: string | null): void {
    const at = performance.now()
    const isOtherSubject = subjectOf(button) !== (subject ?? subjectOf(button))
    // Only where there was no button can one be shown by the pointer's coming.
    const isOwn = at - pressedAt <= REST_MS || (!name && at - arrivedAt <= REST_MS)
    if (now && name !== now && !isOwn) unseenUntil = at + (isOtherSubject ? SUBJECT_SEEN_MS : SEEN_MS)
    name = now
    subject = subjectOf(button) ?? subject
  }
  const whenRenamed = new MutationObserver(() => rename(meaningOf(button)))
  /** The pointer has not gone there: where it was before is something else by now, too. */
  const hasComeBySelf = ({ clientX, clientY }: MouseEvent) =>
    Math.hypot(clientX - x, clientY - y) <= TREMBLE_PX &&
    findControl(document.elementFromPoint(x, y)) !== button

  useEventListener(window, 'pointermove', event => ([x, y] = [event.clientX, event.clientY]), {
    capture: true,
    passive: true,
  })
  // What the person's own press or turn of the wheel brings there at once is no surprise.
  useEventListener(window, ['pointerdown', 'wheel'], () => (pressedAt = performance.now()), {
    capture: true,
    passive: true,
  })
  useEventListener(
    window,
    'pointerover',
    event => {
      const control = findControl(event.target)
      const [rowBefore, underBefore] = [row, under]
      row = (event.target as Element).closest<HTMLElement>(ROWS)
      under = event.target
      const isStill = hasComeBySelf(event)
      if (row !== rowBefore) hasRowSlid = isStill
      // At the empty end of a row they have their place: who goes there, and quickly, knows it.
      const isKnown = !hasRowSlid && underBefore === row && !!control?.matches(ROW_BUTTON)
      if (control && control === button) return
      const isResting = isStill && !isKnown
      button = control
      meant = isResting && row === rowBefore && control?.matches(ROW_BUTTON) ? row : null
      if (meant) [name, unseenUntil] = [meaningOf(control), performance.now() + SEEN_MS]
      else if (isResting) rename(meaningOf(control))
      else {
        ;[name, arrivedAt, unseenUntil] = [meaningOf(control), performance.now(), -Infinity]
        subject = subjectOf(control)
      }
      whenRenamed.disconnect()
      if (control)
        whenRenamed.observe(control, {
          attributeFilter: ['aria-label'],
          characterData: true,
          childList: true,
          subtree: true,
        })
      // The same button may be used on for the next pull request.
      const about = control?.closest('[data-subject]')
      if (about) whenRenamed.observe(about, { attributeFilter: ['data-subject'] })
    },
    { capture: true, passive: true },
  )
  useEventListener(
    window,
    ['mousedown', 'click'],
    event => {
      if (event.detail !== 1 || performance.now() > unseenUntil) return
      // Nor does the keyboard go there.
      event.preventDefault()
      if (event.type !== 'click') return
      event.stopImmediatePropagation()
      meant?.click()
    },
    { capture: true },
  )
}

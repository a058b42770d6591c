// Stands in for the kit's dialog everywhere (vite.config.ts resolves the name to this file).
import KitModal from '@nuxt/ui/components/Modal.vue'
import { findLeaf } from '@shared/workspace/layout-tree.ts'
import { defineComponent, h, inject, mergeProps, provide } from 'vue'
import { BUTTONS, TABS, turnFromQuestion } from '@/commands/held-keys/question-above.ts'
import { isAtWork } from '@/commands/held-keys/sending-dialog.ts'
import { isPressKey, refuseUnread, SETTLE_MS } from '@/components/Common/Keyboard/haste.ts'
import { keptInDialog } from '@/components/Common/Panes/useKeptWords.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import { noteWordsAtRisk } from '@/store/app/words-at-risk.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { changesInDialog } from './dialog-changes.ts'
import { FadingBox } from './FadingBox.ts'

type Field = HTMLInputElement | HTMLTextAreaElement
/** What is written elsewhere in a dialog only searches. */
const FIELDS = 'form input, textarea'
/** A hand that was under way to something else says nothing to a question that it hasn't read. */
const UNREAD_MS = 1500
const WRITTEN_IN = `:is(${FIELDS}):read-write`

/** The kit would begin at the cross, and a field with "autofocus" only comes a moment later, when a quick hand has begun its name. */
function beginInField(event: Event): void {
  if (event.defaultPrevented) return
  const dialog = event.target as Element
  const field = dialog.querySelector<Field>('[data-autofocus]') ?? dialog.querySelector<Field>(WRITTEN_IN)
  if (!field) return
  event.preventDefault()
  field.focus()
}

const PLACES = `[data-pane-id], ${TABS}`
/** What lies under a dialog hears no press. */
function findPlaceAt(
  { clientX, clientY }: PointerEvent,
  places = PLACES,
  dialog: Element | null = null,
): HTMLElement | undefined {
  const isUnder = (place: Element) => {
    // Below a page that covers the workspace nobody sees any.
    if (dialog?.contains(place) || place.closest('[inert]')) return false
    const { bottom, left, right, top } = place.getBoundingClientRect()
    const isAcross = clientX >= left && clientX < right
    return isAcross && clientY >= top && clientY < bottom && place.checkVisibility()
  }
  return [...document.querySelectorAll<HTMLElement>(places)].findLast(isUnder)
}
/** Who presses beside a dialog to be rid of it goes on where they pressed. */
function turnToPlaceAt(press: PointerEvent): void {
  const place = findPlaceAt(press)
  if (place?.matches(TABS)) return place.click()
  const { paneId } = place?.dataset ?? {}
  if (!paneId) return
  const { focusPane, state } = useVelmora()
  const tab = state.tabs.find(({ id }) => id === state.activeTabId)
  if (findLeaf(tab?.root ?? null, paneId)) focusPane(tab!.id, paneId)
}

/** The keyboard stays where it is, too. By touch that is told only after it was lifted. */
function keepKeyboard({ pointerType }: PointerEvent): void {
  if (pointerType !== 'touch')
    addEventListener('mousedown', press => press.preventDefault(), { capture: true, once: true })
}

/**
 * A click beside a dialog and Escape are easily slips: the one closes none in which something was written,
 * the other asks first. Only "Cancel" says that nothing of it is wanted.
 */
export default defineComponent({
  name: 'UModal',
  inheritAttrs: false,
  props: {
    /** What was written is there again the next time, or under way: closing loses nothing. */
    dataKeepsWords: Boolean,
    /** No press beside it is an answer. */
    dataNeedsAnswer: Boolean,
  },
  emits: ['update:open'],
  setup(props, { attrs, emit, slots }) {
    /** What the fields held before somebody wrote in them. */
    const originals = new Map<Field, string>()
    const changes = new Set<() => boolean>()
    provide(changesInDialog, changes)
    const isKeptWritten = inject(keptInDialog, null)
    const hasWords = () =>
      isKeptWritten?.() ||
      [...changes].some(isChanged => isChanged()) ||
      [...originals].some(([field, original]) => field.isConnected && field.value !== original)
    const name = () => (typeof attrs.title === 'string' ? attrs.title : 'a dialog')
    noteWordsAtRisk(() => (!isKeptWritten && !props.dataKeepsWords && hasWords() ? name() : null))
    async function change(open: boolean): Promise<void> {
      const isMeant =
        open ||
        props.dataKeepsWords ||
        !hasWords() ||
        (await askConfirmation({
          title: 'Discard what you wrote?',
          description: `It is lost with “${name()}”.`,
          confirmLabel: 'Discard',
          confirmColor: 'error',
        }))
      if (isMeant !== true) return
      if (pressedBeside && !open) turnToPlaceAt(pressedBeside)
      pressedBeside = null
      emit('update:open', open)
    }
    let pressedBeside: PointerEvent | null = null
    let shownAt = -Infinity
    let dialog: HTMLElement | null = null
    /** Who presses again at once means what opened the dialog. */
    const isHasty = ({ isTrusted, timeStamp }: Event, ms = SETTLE_MS) => isTrusted && timeStamp - shownAt < ms
    /** Nobody has seen it before it is painted, which takes its time on a busy computer. */
    function noteOpening({ target }: Event): void {
      dialog = target as HTMLElement
      shownAt = performance.now()
      requestAnimationFrame(() => setTimeout(() => (shownAt = performance.now())))
    }
    function turnToWhatLiesAt(press: PointerEvent): void {
      const place = findPlaceAt(press, `${PLACES}, ${BUTTONS}`, dialog)
      if (place) turnFromQuestion(dialog!, place)
    }
    const content = {
      as: attrs.transition === false ? undefined : FadingBox,
      onOpenAutoFocus: noteOpening,
      onKeydownCapture(event: KeyboardEvent) {
        if (isPressKey(event) && isHasty(event) && (event.target as Element).closest('button'))
          refuseUnread(event)
      },
      onBeforeinput({ target }: Event) {
        const field = target as Field
        if (field.matches(FIELDS) && !originals.has(field)) originals.set(field, field.value)
      },
      onPointerDownOutside(event: CustomEvent<{ originalEvent: PointerEvent }>) {
        const press = event.detail.originalEvent
        pressedBeside = null
        const isQuestion = !dialog?.querySelector('input, textarea')
        const isUnread = props.dataNeedsAnswer || (isQuestion && isHasty(press, UNREAD_MS))
        if (!hasWords() && !isUnread && !isHasty(press)) return void (pressedBeside = press)
        event.preventDefault()
        keepKeyboard(press)
        if (isUnread || (dialog && isAtWork(dialog))) turnToWhatLiesAt(press)
      },
      // What fills the window has nothing beside it. While it does its work, it is as good as gone.
      onPointerdownCapture(press: PointerEvent) {
        const isDone = attrs.fullscreen !== undefined && dialog !== null && isAtWork(dialog)
        if (!isDone || (press.target as Element).closest('button')) return
        keepKeyboard(press)
        turnToWhatLiesAt(press)
      },
    }
    return () =>
      h(
        KitModal as object,
        {
          ...attrs,
          content: mergeProps(content, { ...(attrs.content as object) }, { onOpenAutoFocus: beginInField }),
          'onUpdate:open': change,
        },
        slots,
      )
  },
})

import { nextTick, watch } from 'vue'
import { FIELDS } from '@/platform/hand.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { isInPane, noteFocusRequest } from './pane-keyboard.ts'

// Landing field: an unseen text field that has the focus while a pane or dialog that was just opened still loads. The browser
// writes there as in any field, also by dictation or an input method, and the text moves on to the first field of that pane or
// dialog. Without a landing field the first letters would go to whatever had the focus before, such as a shell.

/** Event on a field that is about to receive landed text. A terminal, which keeps no text, takes it from there (`preventDefault`). */
export const LANDED_TEXT = 'landed-text'
/** A pane or dialog that takes longer has most likely failed to load, and the focus goes back. */
const LONGEST_LOAD_MS = 2000
/** Focus may move several Vue updates after a request. All of them are done before the browser handles another key. */
const UPDATES = 6
const DIALOG = '[role="dialog"], [role="alertdialog"]'
/** Menus and dialogs that are closing still have the focus, and hand it on themselves. */
const LAYER = `${DIALOG}, [data-dismissable-layer]`

type Place = (element: Element) => boolean
interface Landing {
  field: HTMLTextAreaElement
  isInside: Place
  end: () => void
}
let landing: Landing | null = null

function enterText(field: Element, text: string): void {
  const event = new CustomEvent(LANDED_TEXT, { detail: text, bubbles: true, cancelable: true })
  // Rich text editors place their caret only after the focus event.
  if (field.dispatchEvent(event)) queueMicrotask(() => document.execCommand('insertText', false, text))
}

/** Gives the focus to the landing field until a text field that is inside takes it. */
function land(isInside: Place, parent: Element = document.body): void {
  const typed = landing?.field.value ?? ''
  landing?.end()
  const previous = document.activeElement as HTMLElement | null
  const field = document.createElement('textarea')
  field.className = 'sr-only'
  field.dataset.landing = ''
  field.ariaLabel = 'Opening'
  field.value = typed

  const controller = new AbortController()
  function end(): void {
    controller.abort()
    clearTimeout(timer)
    landing = null
    const isLeft = document.activeElement === field
    field.remove()
    if (isLeft) previous?.focus({ preventScroll: true })
  }
  function handOver({ target }: FocusEvent): void {
    if (target === field || !(target as Element).matches(FIELDS)) return
    end()
    if (field.value && isInside(target as Element)) enterText(target as Element, field.value)
  }
  const timer = setTimeout(end, LONGEST_LOAD_MS)
  landing = { field, isInside, end }
  parent.append(field)
  field.focus({ preventScroll: true })
  document.addEventListener('focusin', handOver, { signal: controller.signal })
}

async function hasFocusSoon(isReady: Place): Promise<boolean> {
  for (let update = 0; update < UPDATES; update++) {
    if (document.activeElement && isReady(document.activeElement)) return true
    await nextTick()
  }
  return false
}

/** Called after a shortcut opened a dialog, or a search in one. `before` had the focus then. */
export async function landInDialog(before = document.activeElement): Promise<void> {
  if (await hasFocusSoon(element => element !== before)) return
  land(element => element.closest(DIALOG) !== null)
}

/** Catches keys for panes that are focused while their code or terminal still loads. */
export function useLanding(): void {
  const { getPaneBinding, state, visiblePaneIds } = useVelmora()
  watch(() => state.paneFocusRequest, noteFocusRequest, { flush: 'sync' })
  watch(
    () => state.paneFocusRequest,
    async request => {
      if (!request) return
      const { paneId } = request
      // The frame of a terminal pane has the focus until the terminal is mounted.
      const isWaiting = (element: Element) =>
        element.matches('[data-pane-id]') && getPaneBinding(paneId)?.kind === 'shell'
      const isReady: Place = element => isInPane(element, paneId) && !isWaiting(element)
      if (await hasFocusSoon(isReady)) return
      const holder = document.activeElement
      if (request !== state.paneFocusRequest || !visiblePaneIds.value.has(paneId)) return
      if (!holder?.closest(LAYER)) land(isReady, isInPane(holder, paneId) ? holder! : undefined)
    },
    { flush: 'post' },
  )
}

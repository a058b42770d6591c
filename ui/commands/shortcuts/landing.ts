import { nextTick, watch } from 'vue'
import { FIELDS } from '@/platform/hand.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { isInPane, noteFocusRequest } from './pane-keyboard.ts'

// Landing field: an invisible text field. It has the focus while a pane or dialog that was just opened is still loading. The
// browser writes there as in any field, also by dictation or an input method. Then the text is moved to the first field of the
// pane or dialog. Without a landing field, the first letters would go to whatever had the focus before, such as a shell.

/**
 * Event on a field that is about to get the text from the landing field. A terminal keeps no text in its field, so it takes the
 * text from the event and calls `preventDefault`.
 */
export const LANDED_TEXT = 'landed-text'
/** A pane or dialog that takes longer, in milliseconds, has probably failed to load. The focus then goes back. */
const LONGEST_LOAD_MS = 2000
/**
 * How many Vue updates to wait for the focus. It may take several after a request, but all are done before the browser handles
 * another key.
 */
const UPDATES = 6
const DIALOG = '[role="dialog"], [role="alertdialog"]'
/** Menus and dialogs that are closing. They still have the focus, and pass it on themselves. */
const LAYER = `${DIALOG}, [data-dismissable-layer]`

/** Kinds of panes that always have a text field, which may be mounted later than the pane. */
const WITH_FIELD = new Set<string | undefined>(['shell', 'gitCommit'])

type Place = (element: Element) => boolean
interface Landing {
  field: HTMLTextAreaElement
  isInside: Place
  end: () => void
}
let landing: Landing | null = null

function enterText(field: Element, text: string): void {
  const event = new CustomEvent(LANDED_TEXT, { detail: text, bubbles: true, cancelable: true })
  // Deferred, because rich text editors only place their cursor after the focus event.
  if (field.dispatchEvent(event)) queueMicrotask(() => document.execCommand('insertText', false, text))
}

/**
 * Gives the focus to the landing field, until a text field for which `isInside` is true takes it. An element for which `isWaiting`
 * is true gives the focus back, because its text field is still loading.
 */
function land(isInside: Place, parent: Element = document.body, isWaiting: Place = () => false): void {
  const typed = landing?.field.value ?? ''
  landing?.end()
  let previous = document.activeElement as HTMLElement | null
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
    if (isWaiting(target as Element)) {
      previous = target as HTMLElement
      return field.focus({ preventScroll: true })
    }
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

/** Call after a shortcut has opened a dialog, or a search in one. `before` is the element that had the focus. */
export async function landInDialog(before = document.activeElement): Promise<void> {
  if (await hasFocusSoon(element => element !== before)) return
  land(element => element.closest(DIALOG) !== null)
}

/** Keeps typed text for panes that get the focus while their code or terminal is still loading. */
export function useLanding(): void {
  const { getPaneBinding, state, visiblePaneIds } = useVelmora()
  watch(() => state.paneFocusRequest, noteFocusRequest, { flush: 'sync' })
  watch(
    () => state.paneFocusRequest,
    async request => {
      if (!request) return
      const { paneId } = request
      // The pane itself has the focus until its text field is mounted.
      const isWaiting: Place = element =>
        element.matches(`[data-pane-id="${paneId}"]`) && WITH_FIELD.has(getPaneBinding(paneId)?.kind)
      const isReady: Place = element => isInPane(element, paneId) && !isWaiting(element)
      if (await hasFocusSoon(isReady)) return
      const holder = document.activeElement
      if (request !== state.paneFocusRequest || !visiblePaneIds.value.has(paneId)) return
      if (!holder?.closest(LAYER)) land(isReady, isInPane(holder, paneId) ? holder! : undefined, isWaiting)
    },
    { flush: 'post' },
  )
}

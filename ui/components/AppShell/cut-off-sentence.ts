import { useEventListener } from '@vueuse/core'
import { isPageLevelTarget } from '@/commands/shortcuts/scope-resolution.ts'
import { isExpected, isKeyboardExpected } from '@/commands/shortcuts/typing-ahead.ts'
import { copyText } from '@/platform/clipboard.ts'
import { FIELDS, findPlace, getFieldWrittenIn, PAUSE_MS } from '@/platform/hand.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'

/** Eyes that are on the words see only by then that their field has gone. What is drawn anew is there again. */
const UNSEEN_MS = 1000
/** What may not be shown, and what holds no words. */
const WITHOUT_WORDS = '[type="password"], .xterm-helper-textarea'
/** Their command line comes and goes with each command, and what is typed meanwhile is theirs. */
const SHELLS = '[data-shortcut-scope^="terminalP"]'
/** What was closed stands for a moment. */
const CLOSED = '[data-state="closed"]'
const LAYERS = '[data-dismissable-layer]'
const LATE_LETTERS = 8
const MODIFIERS = new Set(['Shift', 'Control', 'Alt', 'Meta', 'AltGraph'])

interface Sentence {
  field: Element
  /** Where its field stood; null for one that stood by itself. */
  place: Element | null
  text: string
  /** What was typed since. */
  rest: string
  /** For where the keyboard goes by then. */
  isForNext?: boolean
}
const isThere = (element: Element) =>
  element.isConnected && element.checkVisibility() && !element.closest(CLOSED)
function textOf(field: Element): string {
  if (field.matches(WITHOUT_WORDS)) return ''
  return 'value' in field ? String(field.value) : (field.textContent ?? '')
}
const findFields = (place: ParentNode) => [...place.querySelectorAll(FIELDS)].filter(isThere)

/** The same pane may be drawn anew. */
function findAgain(place: Element | null): Element | null {
  if (!place || isThere(place)) return place
  const { paneId } = (place as HTMLElement).dataset
  return paneId ? document.querySelector(`[data-pane-id="${CSS.escape(paneId)}"]`) : null
}
/** Whether the keyboard is, or may soon be, in a field to which the words have gone. */
function goesOn({ place, text }: Sentence): boolean {
  const holder = document.activeElement
  const now = findAgain(place)
  // The last letters may not have been kept yet.
  const kept = text.trim().slice(0, -LATE_LETTERS)
  const fields = now ? findFields(now).filter(field => textOf(field).includes(kept)) : []
  if (!isPageLevelTarget(holder)) return fields.some(field => field.contains(holder))
  return fields.length > 0 && (!isKeyboardExpected() || isExpected(now!))
}

/**
 * What somebody writes in may go under their hands: its work is done, or it was closed or deleted elsewhere. The rest of the
 * sentence was meant for nobody else, least of all for the agent whose prompt comes to the front; all of it can be copied.
 */
export function useCutOffSentence(): void {
  const toasts = useToastQueue()
  let left: Sentence | null = null
  let sent = { field: null as Element | null, text: '', at: 0 }
  let timer: ReturnType<typeof setTimeout> | undefined

  function end(): void {
    clearTimeout(timer)
    const sentence = left
    left = null
    if (!sentence || getFieldWrittenIn() !== sentence.field) return
    const holder = document.activeElement
    const { field, isForNext } = sentence
    // A dialog gives the keyboard back before it closes.
    if (isForNext ? field.closest(LAYERS)?.contains(holder) : isThere(field)) return
    const isInField = holder?.matches(FIELDS) && !holder.matches(WITHOUT_WORDS)
    if (sentence.rest && isInField && (isForNext || goesOn(sentence)))
      return void document.execCommand('insertText', false, sentence.rest)
    if (isForNext) return
    const text = (sentence.text + sentence.rest).trim()
    if (!text || findFields(document).some(other => textOf(other).includes(text))) return
    toasts.add({
      title: 'Closed while you were writing',
      description: text,
      icon: 'i-lucide-text-cursor-input',
      actions: [{ label: 'Copy', color: 'neutral', variant: 'outline', onClick: () => void copyText(text) }],
    })
  }
  function endIn(ms: number): void {
    clearTimeout(timer)
    timer = setTimeout(end, ms)
  }
  function hear(event: KeyboardEvent): void {
    const { altKey, ctrlKey, key, metaKey } = event
    if (key === 'Enter' && event.target instanceof Element && event.target.matches(FIELDS))
      sent = { field: event.target, text: textOf(event.target), at: performance.now() }
    // On a busy machine the next key is heard before any timer.
    if (left?.isForNext && document.activeElement?.matches(FIELDS)) end()
    if (!left || left.isForNext || isThere(left.field) || MODIFIERS.has(key)) return
    const isCommand = (altKey || ctrlKey || metaKey) && !event.getModifierState('AltGraph')
    const isText = key === 'Enter' || key === 'Backspace' || (key.length === 1 && !isCommand)
    // It may have gone on elsewhere, with its words.
    if (!isText || getFieldWrittenIn() !== left.field || goesOn(left)) return end()
    event.preventDefault()
    event.stopImmediatePropagation()
    if (key === 'Backspace') left.rest = left.rest.slice(0, -1)
    else if (key.length === 1) left.rest += key
    endIn(PAUSE_MS)
  }
  const options = { capture: true }
  useEventListener(
    window,
    'focusout',
    ({ target }) => {
      if (!(target instanceof Element) || target !== getFieldWrittenIn()) return
      end()
      if (target.closest(SHELLS)) return
      const text = textOf(target)
      // Who gives a name in a dialog and writes on at once means what lies below.
      const isSent = target === sent.field && performance.now() - sent.at < UNSEEN_MS
      const isForNext = isSent && target.closest(LAYERS) !== null && text.startsWith(sent.text)
      left = isForNext
        ? { field: target, place: null, text: '', rest: text.slice(sent.text.length), isForNext }
        : { field: target, place: findPlace(target), text, rest: '' }
      endIn(UNSEEN_MS)
    },
    options,
  )
  // Before anything that was typed later comes there.
  const isField = ({ target }: Event) => target instanceof Element && target.matches(FIELDS)
  // A pane may have the keyboard a moment before its field.
  useEventListener(window, 'focusin', event => left?.isForNext && isField(event) && setTimeout(end), options)
  useEventListener(window, 'keydown', hear, options)
  useEventListener(window, 'pointerdown', end, options)
}

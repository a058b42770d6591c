import { useEventListener } from '@vueuse/core'
import { nextTick } from 'vue'
import { keyEventMatchesBinding } from '@/commands/shortcuts/key-events.ts'
import { hearSpareKeys } from '@/commands/shortcuts/window-keys.ts'

type Field = HTMLInputElement | HTMLTextAreaElement
interface Step {
  text: string
  start: number
  end: number
}
interface FieldHistory {
  past: Step[]
  future: Step[]
  /** The last known text and selection. If the field's text differs from this, the program has changed it. */
  now: Step
  /** Kind of the last change, or null if the next change begins a new undo step. Changes of the same kind belong to one step. */
  kind: 'typed' | 'deleted' | null
}

const MOST_STEPS = 200
const histories = new WeakMap<Field, FieldHistory>()

/**
 * Returns the element if it is a text field with a history. Editors and terminals have one of their own, and passwords must not
 * be stored.
 */
function asField(target: EventTarget | null): Field | null {
  const isField =
    (target instanceof HTMLTextAreaElement && !target.matches('.xterm-helper-textarea')) ||
    (target instanceof HTMLInputElement && target.type !== 'password' && target.selectionStart !== null)
  return isField ? target : null
}
const read = (field: Field): Step => ({
  text: field.value,
  start: field.selectionStart!,
  end: field.selectionEnd!,
})

/**
 * Finds the undo history of a field. If the program has set another text, the history begins anew, as the field may belong to
 * something else by now.
 */
function historyOf(field: Field): FieldHistory {
  const known = histories.get(field)
  if (known?.now.text === field.value) return known
  const history: FieldHistory = { past: [], future: [], now: read(field), kind: null }
  histories.set(field, history)
  return history
}

/** Makes Ctrl+Z restore a text that the program has just replaced, in all fields that still show it. */
export function keepReplacedText(before: string, after: string): void {
  if (before === after) return
  const shown = [...document.querySelectorAll('input, textarea')]
    .flatMap(element => asField(element) ?? [])
    .filter(({ value }) => value === before)
    .map(field => [field, historyOf(field), before.slice(field.selectionEnd!)] as const)
  void nextTick(() => {
    for (const [field, { past }, tail] of shown) {
      if (field.value !== after) continue
      // If the text behind the caret is unchanged, keep the caret before it.
      const caret = after.length - tail.length
      if (tail && after.endsWith(tail)) field.setSelectionRange(caret, caret)
      past.push({ text: before, start: before.length, end: before.length })
      histories.set(field, { past, future: [], now: read(field), kind: null })
    }
  })
}

/**
 * Replaces part of a text in all undo steps, e.g. a placeholder for a file by its address. Ctrl+Z then undoes what the person
 * has typed, without bringing the placeholder back.
 */
export function exchangeInHistory(field: Field, exchange: (text: string) => string): void {
  const { future, now, past } = historyOf(field)
  Object.assign(now, read(field))
  for (const step of [...past, ...future, now]) {
    const [start, end] = [step.start, step.end].map(at => exchange(step.text.slice(0, at)).length)
    Object.assign(step, { text: exchange(step.text), start, end })
  }
  // Setting the text of a field moves its caret, so restore the caret afterwards.
  if (now.text !== field.value) void nextTick(() => field.setSelectionRange(now.start, now.end))
}

function noteChange(field: Field, kind: FieldHistory['kind']): void {
  const history = historyOf(field)
  const { now, past } = history
  const before = read(field)
  const goesOn = kind && kind === history.kind && before.start === before.end && before.end === now.end
  history.kind = kind
  if (goesOn) return
  past.push(before)
  if (past.length > MOST_STEPS) past.shift()
  history.future = []
}

/** Dictation inserts several words at once. They are an undo step of their own, like a pasted text. */
const isDictated = (text: string | null): boolean => /\S\s+\S/.test(text ?? '')

/** Changes the text as typing would, so that the field's component receives an `input` event. */
function write(field: Field, { end, start, text }: Step): void {
  field.select()
  document.execCommand(text ? 'insertText' : 'delete', false, text)
  field.setSelectionRange(start, end)
}

function takeStep(field: Field, isBack: boolean): void {
  if (field.readOnly || field.disabled) return
  const history = historyOf(field)
  const [from, to] = isBack ? [history.past, history.future] : [history.future, history.past]
  const now = read(field)
  let step = from.pop()
  // Skip steps that wouldn't change the text. Otherwise the key would seem to do nothing.
  while (step?.text === now.text) step = from.pop()
  if (!step) return
  to.push(now)
  write(field, step)
  Object.assign(history, { now: read(field), kind: null })
}

/**
 * Gives each text field an undo history of its own. The browser has a single one for the whole page, with which Ctrl+Z could
 * change another field than the focused one.
 */
export function useFieldHistory(): void {
  useEventListener(
    window,
    'beforeinput',
    event => {
      const { data, inputType, isComposing, target } = event
      if (inputType.startsWith('history')) {
        const field = asField(document.activeElement)
        if (!field && target === document.activeElement) return
        event.preventDefault()
        event.stopImmediatePropagation()
        if (field) takeStep(field, inputType === 'historyUndo')
        return
      }
      const field = asField(target)
      if (!field || isComposing) return
      const isTyped = /^insert(?:Text|LineBreak|Paragraph)$/.test(inputType) && !isDictated(data)
      noteChange(field, isTyped ? 'typed' : inputType.startsWith('deleteContent') ? 'deleted' : null)
    },
    { capture: true },
  )
  let beforeComposition: Step | undefined
  useEventListener(
    window,
    'compositionstart',
    ({ target }) => {
      const field = asField(target)
      if (!field) return
      beforeComposition = read(field)
      noteChange(field, 'typed')
    },
    { capture: true },
  )
  // Some systems dictate by composition, like accents and Japanese. Only its end tells which of them it was.
  useEventListener(window, 'compositionend', ({ data, target }) => {
    const field = asField(target)
    const history = field && histories.get(field)
    if (!history || !beforeComposition || !isDictated(data)) return
    history.past.push(beforeComposition)
    history.kind = null
  })
  // Read the text again after the `input` event, as the field's component may have corrected it.
  useEventListener(window, 'input', ({ target }) => {
    const field = asField(target)
    const history = field && histories.get(field)
    if (history) history.now = read(field)
  })
  hearSpareKeys(event => {
    const field = asField(event.target)
    if (!field || event.isComposing) return
    const isBack = keyEventMatchesBinding(event, 'Mod+Z')
    if (!isBack && !['Mod+Shift+Z', 'Mod+Y'].some(key => keyEventMatchesBinding(event, key))) return
    event.preventDefault()
    takeStep(field, isBack)
  })
}

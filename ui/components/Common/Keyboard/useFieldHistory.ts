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
  /** As the field was last seen: what differs from it was written by the program. */
  now: Step
  /** What the last step is made of as long as it goes on. */
  kind: 'typed' | 'deleted' | null
}

const MOST_STEPS = 200
const histories = new WeakMap<Field, FieldHistory>()

/** Editors and terminals have a history of their own; a password is kept nowhere. */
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

/** What the program writes in a field is where its history begins: it may belong to something else now. */
function historyOf(field: Field): FieldHistory {
  const known = histories.get(field)
  if (known?.now.text === field.value) return known
  const history: FieldHistory = { past: [], future: [], now: read(field), kind: null }
  histories.set(field, history)
  return history
}

/** For a text that was just put in the place of another one, which the fields still show: Ctrl+Z brings that back. */
export function keepReplacedText(before: string, after: string): void {
  if (before === after) return
  const shown = [...document.querySelectorAll('input, textarea')]
    .flatMap(element => asField(element) ?? [])
    .filter(({ value }) => value === before)
    .map(field => [field, historyOf(field), before.slice(field.selectionEnd!)] as const)
  void nextTick(() => {
    for (const [field, { past }, tail] of shown) {
      if (field.value !== after) continue
      // Who writes in the middle of what stays goes on there.
      const caret = after.length - tail.length
      if (tail && after.endsWith(tail)) field.setSelectionRange(caret, caret)
      past.push({ text: before, start: before.length, end: before.length })
      histories.set(field, { past, future: [], now: read(field), kind: null })
    }
  })
}

/**
 * For a part of a text that the program exchanges while somebody writes there, such as the place of a file for its address:
 * Ctrl+Z goes on taking back what they wrote, and never brings the old part again.
 */
export function exchangeInHistory(field: Field, exchange: (text: string) => string): void {
  const { future, now, past } = historyOf(field)
  Object.assign(now, read(field))
  for (const step of [...past, ...future, now]) {
    const [start, end] = [step.start, step.end].map(at => exchange(step.text.slice(0, at)).length)
    Object.assign(step, { text: exchange(step.text), start, end })
  }
  // A field whose text is set loses its caret.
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

/** As if it were typed: so the field's owner hears of it. */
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
  // Not every key that was announced has changed something.
  while (step?.text === now.text) step = from.pop()
  if (!step) return
  to.push(now)
  write(field, step)
  Object.assign(history, { now: read(field), kind: null })
}

/**
 * The browser has one history for the whole page: its Ctrl+Z takes back what was typed last, in whatever field. Here each field
 * has its own.
 */
export function useFieldHistory(): void {
  useEventListener(
    window,
    'beforeinput',
    event => {
      const { inputType, isComposing, target } = event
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
      const isTyped = /^insert(?:Text|LineBreak|Paragraph)$/.test(inputType)
      noteChange(field, isTyped ? 'typed' : inputType.startsWith('deleteContent') ? 'deleted' : null)
    },
    { capture: true },
  )
  useEventListener(
    window,
    'compositionstart',
    ({ target }) => {
      const field = asField(target)
      if (field) noteChange(field, 'typed')
    },
    { capture: true },
  )
  // By now its owner may have put the text in order.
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

import { effectScope, nextTick } from 'vue'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { keepReplacedText, useFieldHistory } from './useFieldHistory.ts'

let scope = effectScope()
let [one, two]: HTMLTextAreaElement[] = []
beforeEach(() => {
  scope = effectScope()
  scope.run(useFieldHistory)
  document.body.innerHTML = '<textarea></textarea><textarea></textarea>'
  ;[one, two] = document.querySelectorAll('textarea')
  Object.assign(document, { execCommand: (_: string, __: boolean, text: string) => put(text) })
})
afterEach(() => scope.stop())

function fire(type: string, inputType: string, data?: string): boolean {
  return document.activeElement!.dispatchEvent(
    new InputEvent(type, { data, inputType, bubbles: true, cancelable: true }),
  )
}
function put(text: string, inputType = 'insertText'): void {
  const field = document.activeElement as HTMLTextAreaElement
  field.setRangeText(text, field.selectionStart, field.selectionEnd, 'end')
  fire('input', inputType)
}
function write(field: HTMLTextAreaElement, text: string, inputType?: string): void {
  field.focus()
  for (const part of inputType ? [text] : text) {
    fire('beforeinput', inputType ?? 'insertText', part)
    put(part, inputType)
  }
}
function press(field: HTMLTextAreaElement, key: string, shiftKey = false): void {
  field.focus()
  const init = {
    key,
    code: `Key${key.toUpperCase()}`,
    ctrlKey: true,
    shiftKey,
    bubbles: true,
    cancelable: true,
  }
  field.dispatchEvent(new KeyboardEvent('keydown', init))
}

function compose(field: HTMLTextAreaElement, data: string): void {
  field.focus()
  fire('compositionstart', '')
  put(data, 'insertCompositionText')
  fire('compositionend', '', data)
}

test.each([
  ['as text', (text: string) => write(one!, text, 'insertText')],
  ['by composition', (text: string) => compose(one!, text)],
])('sentences that are dictated %s are undone one by one', (_, dictate) => {
  write(one!, 'Now: ')
  dictate('Mend the prices.')
  dictate(' They were too high.')
  write(one!, ' Thanks')
  for (const text of ['Now: Mend the prices. They were too high.', 'Now: Mend the prices.', 'Now: ', '']) {
    press(one!, 'z')
    expect(one!.value).toBe(text)
  }
})

test('an accent that is composed doesn’t divide an undo step', () => {
  write(one!, 'caf')
  compose(one!, 'é')
  write(one!, 's')
  press(one!, 'z')
  expect(one!.value).toBe('')
})

test('each field has its own undo and redo history', () => {
  write(one!, 'first')
  write(one!, ' pasted', 'insertFromPaste')
  write(two!, 'second')
  press(one!, 'z')
  expect([one!.value, one!.selectionEnd, two!.value]).toEqual(['first', 5, 'second'])
  press(one!, 'z')
  press(one!, 'z')
  expect([one!.value, two!.value]).toEqual(['', 'second'])
  press(one!, 'z', true)
  press(one!, 'y')
  expect(one!.value).toBe('first pasted')
  one!.setSelectionRange(0, 0)
  write(one!, 'My ')
  // Undoing from the browser's menu must change the focused field, even if the event comes from another one.
  two!.dispatchEvent(
    new InputEvent('beforeinput', { inputType: 'historyUndo', bubbles: true, cancelable: true }),
  )
  expect([one!.value, two!.value]).toEqual(['first pasted', 'second'])
})

test('undo restores a text that an agent replaced, but not the text of another subject', async () => {
  write(one!, 'my message')
  keepReplacedText('my message', 'better')
  // The field gets the new text a moment after `keepReplacedText` was called.
  one!.value = 'better'
  await nextTick()
  press(one!, 'z')
  expect(one!.value).toBe('my message')
  press(one!, 'z')
  expect(one!.value).toBe('')
  write(one!, 'of the first task')
  one!.value = 'of the second'
  press(one!, 'z')
  expect(one!.value).toBe('of the second')
})

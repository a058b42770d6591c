/*
 * Checks useWriteOn with dispatched events and the real focus, first for keys typed after a button
 * was pressed, then for a click within a toast.
 */
import { effectScope } from 'vue'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useWriteOn } from './write-on.ts'

test('who presses a button beside a sentence and writes on is back in it, unless the keyboard led to the button', () => {
  document.body.innerHTML = `
    <section data-shortcut-pane><textarea></textarea><button id="beside"></button>
      <button id="send" data-sends-words></button>
      <div data-shortcut-scope="aiPendingInput"><button id="answer"></button></div></section>
    <section data-shortcut-pane><button id="elsewhere"></button></section>
    <aside data-window-part="explorer"><button id="list" role="tab"></button></aside>`
  Object.assign(HTMLElement.prototype, { checkVisibility: () => true })
  const insertText = vi.fn<(command: string, showsUi: boolean, text: string) => boolean>()
  // The composable inserts a blank through execCommand. The stub only records the call, so the
  // field's value stays as the test sets it.
  Object.assign(document, { execCommand: insertText })
  const field = document.querySelector('textarea')!
  const scope = effectScope()
  scope.run(() => useWriteOn())
  onTestFinished(() => scope.stop())
  const type = (key: string) =>
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
  const pressButton = (id: string) => {
    field.focus()
    const button = document.getElementById(id)!
    // Has to come before the focus moves, because the composable reads the active element to learn
    // which field was left.
    button.dispatchEvent(new Event('pointerdown', { bubbles: true }))
    button.focus()
    return button
  }

  const beside = pressButton('beside')
  // The field is still empty, so the blank stays with the button, and Enter is ignored as a key
  // name longer than one character.
  for (const key of [' ', 'Enter']) type(key)
  expect(document.activeElement).toBe(beside)
  type('3')
  expect(document.activeElement).toBe(field)

  // This tab lies outside the field's pane, but tabs of the explorer count as beside any sentence.
  pressButton('list')
  type('w')
  expect(document.activeElement).toBe(field)

  // A digit typed within a pending request answers it and does not go back to the field.
  const answer = pressButton('answer')
  type('1')
  expect(document.activeElement).toBe(answer)

  // With text in the field the blank goes there. Its default is prevented, so it is inserted by
  // command.
  field.value = 'Say'
  pressButton('beside')
  type(' ')
  expect(document.activeElement).toBe(field)
  expect(insertText).toHaveBeenCalledWith('insertText', false, ' ')

  pressButton('beside')
  // Tab makes the composable forget the field, so the "w" that follows has nowhere to return to.
  type('Tab')
  type('w')
  expect(document.activeElement).toBe(beside)

  // Without arguments replaceWith removes the button, and the focus falls to the body, from where
  // typing still finds the field.
  pressButton('beside').replaceWith()
  expect(document.activeElement).toBe(document.body)
  type('w')
  expect(document.activeElement).toBe(field)

  // Both presses drop the sentence: one button lies in another pane, the other sends the words
  // away.
  for (const id of ['elsewhere', 'send']) {
    const button = pressButton(id)
    type('w')
    expect(document.activeElement).toBe(button)
  }
})

test('who sends a message away goes on where they were', () => {
  document.body.innerHTML = `<textarea></textarea><ol class="velmora-toast-overlay"><li><button></button></li></ol>`
  const [field, button] = [document.querySelector('textarea')!, document.querySelector('button')!]
  // The composable listens on the window in the capture phase, so it hears the click before it is
  // stopped here.
  button.addEventListener('click', event => event.stopPropagation())
  const scope = effectScope()
  scope.run(() => useWriteOn())
  onTestFinished(() => scope.stop())
  field.focus()
  button.dispatchEvent(new Event('pointerdown', { bubbles: true }))
  button.focus()
  button.click()
  expect(document.activeElement).toBe(field)
})

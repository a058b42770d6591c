/*
 * Sends keys to a focused pane and then to its field, and reads from a mocked `execCommand` what
 * was passed on. An effect scope takes the place of a component, and stopping it removes the
 * listeners.
 */
import { effectScope, ref } from 'vue'
import { expect, onTestFinished, test, vi } from 'vitest'
import { usePassTypingOn } from './pass-typing-on.ts'

test('what is typed into a pane before its field is there goes into the field, unless the person goes there by hand', () => {
  const insertText = vi.fn<(command: string, showsUi: boolean, text: string) => boolean>()
  Object.assign(document, { execCommand: insertText })
  document.body.innerHTML = '<section data-shortcut-pane tabindex="-1"><textarea></textarea></section>'
  const [pane, field] = [document.querySelector('section')!, document.querySelector('textarea')!]
  const scope = effectScope()
  scope.run(() => usePassTypingOn(ref(false)))
  onTestFinished(() => scope.stop())
  const press = (key: string) => {
    const init = { key, bubbles: true, cancelable: true }
    const isHeard = document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', init))
    if (isHeard) document.activeElement!.dispatchEvent(new KeyboardEvent('keypress', init))
  }

  pane.focus()
  for (const key of ['l', 'Shift', 'S', 'Enter']) press(key)
  field.focus()
  expect(insertText).not.toHaveBeenCalled()
  // Real time runs here, so this key comes before the 30 ms are over and brings out the held "lS"
  // itself.
  press('x')
  expect(insertText.mock.calls).toEqual([['insertText', false, 'lS']])

  pane.focus()
  press('l')
  // Tab isn't among the keys that keep the held text, so "l" is dropped.
  press('Tab')
  field.focus()
  press('x')
  expect(insertText).toHaveBeenCalledOnce()
})

import { expect, test } from 'vitest'
import { ignoreHeldKey } from './held-key.ts'

test.each([
  ['<button>', 'Enter', 'ignored'],
  ['<button>', ' ', 'ignored'],
  ['<input>', 'Enter', 'ignored'],
  ['<input>', ' ', 'heard'],
  ['<textarea>', 'Enter', 'heard'],
  ['<button>', 'ArrowDown', 'heard'],
])('in a dialog a held key on %s, %j, is %s', (html, key, expected) => {
  document.body.innerHTML = `<div>${html}</div>`
  const dialog = document.querySelector('div')!
  dialog.addEventListener('keydown', ignoreHeldKey, { capture: true })
  const isHeard = (repeat: boolean) =>
    dialog.firstElementChild!.dispatchEvent(
      new KeyboardEvent('keydown', { key, repeat, bubbles: true, cancelable: true }),
    )
  expect([isHeard(false), isHeard(true)]).toEqual([true, expected === 'heard'])
})

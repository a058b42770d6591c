import { expect, test } from 'vitest'
import { ignoreHeldKey } from './held-key.ts'

test.each([
  ['<button>', 'Enter', 'ignored'],
  ['<button>', ' ', 'ignored'],
  ['<button>', 'ArrowDown', 'heard'],
  ['<div tabindex="0">', 'Enter', 'ignored'],
  ['<input>', 'Enter', 'heard'],
  ['<div role="dialog"><input>', 'Enter', 'ignored'],
  ['<div role="dialog"><input>', ' ', 'heard'],
  ['<div role="dialog"><textarea>', 'Enter', 'heard'],
])('on %s a held %j is %s', (html, key, expected) => {
  document.body.innerHTML = html
  const heard: boolean[] = []
  const target = document.querySelector('input, textarea, button, div')!
  const innermost = target.querySelector('input, textarea') ?? target
  innermost.addEventListener('keydown', event => heard.push((event as KeyboardEvent).repeat))
  addEventListener('keydown', ignoreHeldKey, { capture: true })
  for (const repeat of [false, true])
    innermost.dispatchEvent(new KeyboardEvent('keydown', { key, repeat, bubbles: true, cancelable: true }))
  removeEventListener('keydown', ignoreHeldKey, { capture: true })
  expect(heard).toEqual(expected === 'heard' ? [false, true] : [false])
})

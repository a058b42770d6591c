import { effectScope } from 'vue'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { useHeldKeys } from './held-key.ts'

let scope = effectScope()
beforeEach(() => {
  scope = effectScope()
  scope.run(useHeldKeys)
  // Otherwise, the first key would seem to be the last one of the test before, pressed twice.
  dispatchEvent(new Event('input'))
})
afterEach(() => scope.stop())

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
  for (const repeat of [false, true])
    innermost.dispatchEvent(new KeyboardEvent('keydown', { key, repeat, bubbles: true, cancelable: true }))
  expect(heard).toEqual(expected === 'heard' ? [false, true] : [false])
})

test('a second press is ignored if the first one has moved the focus, and nobody can have read what has it now', () => {
  document.body.innerHTML = '<button></button><section tabindex="0"></section><textarea></textarea>'
  const [first, next, field] = document.body.children
  const heard: string[] = []
  for (const element of [first!, next!, field!])
    element.addEventListener('keydown', event =>
      heard.push(`${element.localName} ${(event as KeyboardEvent).key}`),
    )
  let now = 0
  const press = (element: Element, key: string, after: number) => {
    const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })
    Object.defineProperty(event, 'timeStamp', { value: (now += after) })
    element.dispatchEvent(event)
  }
  press(first!, 'Enter', 1000)
  press(next!, 'Enter', 130)
  press(next!, 'Enter', 130)
  press(next!, 'Enter', 400)
  press(first!, '1', 130)
  press(next!, '1', 130)
  press(next!, '2', 130)
  press(field!, '2', 130)
  // A voice command presses Enter, writes a text and presses Enter again, all at once.
  press(first!, 'Enter', 130)
  field!.dispatchEvent(new Event('input', { bubbles: true }))
  press(next!, 'Enter', 1)
  expect(heard).toEqual([
    'button Enter',
    'section Enter',
    'button 1',
    'section 2',
    'textarea 2',
    'button Enter',
    'section Enter',
  ])
})

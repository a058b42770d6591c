/*
 * Drives the typing guard with synthetic key events: first on a made-up clock, to see which keys
 * reach a button that takes the focus, then on the real clock, to see how long untilTypingRests
 * holds a question back. Each test runs the guard in its own effect scope and stops that scope at
 * the end.
 */
import { effectScope } from 'vue'
import { expect, test } from 'vitest'
import { untilTypingRests, useTypingGuard } from './useTypingGuard.ts'

test('what is written on when a question comes is no answer to it', () => {
  const scope = effectScope()
  scope.run(useTypingGuard)
  document.body.innerHTML = `<textarea></textarea><div data-slot="overlay" data-state="open"></div>
    <div role="dialog"><button></button></div>`
  const [text, button] = [document.querySelector('textarea')!, document.querySelector('button')!]
  let now = 1000
  const heard: string[] = []
  button.addEventListener('keydown', ({ key }) => heard.push(key))
  // Each event comes 100 ms after the one before unless told otherwise. The own timeStamp property
  // shadows the read-only one of the browser.
  function fire(target: Element, type: string, key = '', after = 100): void {
    now += after
    const event = new KeyboardEvent(type, { key, bubbles: true, cancelable: true })
    Object.defineProperty(event, 'timeStamp', { value: now })
    target.dispatchEvent(event)
  }
  // Asked for by Enter in a field.
  fire(text, 'keydown', 'a')
  fire(text, 'keydown', 'Enter')
  fire(button, 'focusin')
  fire(button, 'keydown', 'Enter')
  expect(heard).toEqual(['Enter'])
  // It came by itself.
  fire(text, 'keydown', 'a')
  fire(button, 'focusin')
  fire(button, 'keydown', 'b')
  fire(button, 'keydown', 'Enter')
  expect(heard).toEqual(['Enter'])
  // The focus came at 1600, so “b” at 1700 and Enter at 1800 were held back; Escape at 2500 gets
  // through.
  fire(button, 'keydown', 'Escape', 700)
  expect(heard).toEqual(['Enter', 'Escape'])
  scope.stop()
})

test('a question that took its time waits until the sentence rests, one that was asked for does not', async () => {
  const scope = effectScope()
  scope.run(useTypingGuard)
  const text = document.body.appendChild(document.createElement('textarea'))
  const press = (key: string) => text.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
  const waitFor = async () => {
    const start = performance.now()
    await untilTypingRests()
    return performance.now() - start
  }
  press('a')
  expect(await waitFor()).toBeGreaterThan(500)
  press('a')
  press('Enter')
  expect(await waitFor()).toBeLessThan(100)
  scope.stop()
})

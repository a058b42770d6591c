/*
 * Sends two synthetic presses to a button inside a div and counts who hears them.
 */
import { expect, it, vi } from 'vitest'
import { containMadeUpPresses } from './made-up-presses.ts'

it('a synthetic pointerdown reaches only the button itself', () => {
  containMadeUpPresses()
  document.body.innerHTML = '<div><button></button></div>'
  const button = document.querySelector('button')!
  const [onButton, around] = [vi.fn(), vi.fn()]
  button.addEventListener('pointerdown', onButton)
  document.querySelector('div')!.addEventListener('pointerdown', around)
  button.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, button: 0 }))
  button.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, pointerType: 'mouse' }))
  // The first press has no pointer type, so it ends at the button; the one marked `mouse` also
  // reaches the div.
  expect([onButton, around].map(({ mock }) => mock.calls.length)).toEqual([2, 1])
})

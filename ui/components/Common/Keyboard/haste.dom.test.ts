import { expect, test } from 'vitest'
import { refuseUnread } from './haste.ts'

test('a dialog says that a key came too soon until another one is pressed, which may be heard', () => {
  document.body.innerHTML = '<div role="dialog"><button></button></div>'
  const [dialog, button] = document.querySelectorAll<HTMLElement>('div, button')
  const press = (init?: KeyboardEventInit) =>
    button!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, ...init }))
  dialog!.addEventListener('keydown', refuseUnread, { once: true })
  press()
  press({ repeat: true })
  expect(dialog!.dataset.tooSoon).toBe('')
  press()
  expect(dialog!.dataset.tooSoon).toBeUndefined()
})

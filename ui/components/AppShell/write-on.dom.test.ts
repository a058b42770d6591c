import { effectScope } from 'vue'
import { expect, onTestFinished, test } from 'vitest'
import { useWriteOn } from './write-on.ts'

test('who presses a button beside a sentence and writes on is back in it, unless the keyboard led to the button', () => {
  document.body.innerHTML = `
    <section data-shortcut-pane><textarea></textarea><button id="beside"></button></section>
    <section data-shortcut-pane><button id="elsewhere"></button></section>`
  Object.assign(HTMLElement.prototype, { checkVisibility: () => true })
  const field = document.querySelector('textarea')!
  const scope = effectScope()
  scope.run(() => useWriteOn())
  onTestFinished(() => scope.stop())
  const type = (key: string) =>
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
  const pressButton = (id: string) => {
    field.focus()
    const button = document.getElementById(id)!
    button.dispatchEvent(new Event('pointerdown', { bubbles: true }))
    button.focus()
    return button
  }

  const beside = pressButton('beside')
  for (const key of [' ', 'Enter', '1']) type(key)
  expect(document.activeElement).toBe(beside)
  type('w')
  expect(document.activeElement).toBe(field)

  pressButton('beside')
  type('Tab')
  type('w')
  expect(document.activeElement).toBe(beside)

  const elsewhere = pressButton('elsewhere')
  type('w')
  expect(document.activeElement).toBe(elsewhere)
})

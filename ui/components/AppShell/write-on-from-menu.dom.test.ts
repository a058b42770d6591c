/*
 * Checks useWriteOnFromMenu with a field that has text, a button in the same pane and an open
 * menu. The cases differ only in the keys typed into the menu.
 */
import { effectScope } from 'vue'
import { expect, onTestFinished, test } from 'vitest'
import { useWriteOnFromMenu } from './write-on-from-menu.ts'

test('a sentence typed in a menu beside the one that was left closes it and goes on there, a single word searches', async () => {
  document.body.innerHTML = `<section data-shortcut-pane><textarea>Say </textarea><button></button></section>
    <div role="menu" data-state="open" tabindex="-1"></div>`
  // The composable ignores a field that is not visible, and this lets the field pass without any
  // layout.
  Object.assign(HTMLElement.prototype, { checkVisibility: () => true })
  const [field, button] = [document.querySelector('textarea')!, document.querySelector('button')!]
  const menu = document.querySelector<HTMLElement>('[role="menu"]')!
  const heard: string[] = []
  menu.addEventListener('keydown', ({ key }) => {
    heard.push(key)
    // Acts as a menu that closes on Escape: the composable returns to the field on this event.
    if (key === 'Escape') menu.dispatchEvent(new Event('focusScope.autoFocusOnUnmount', { cancelable: true }))
  })
  const scope = effectScope()
  scope.run(() => useWriteOnFromMenu())
  onTestFinished(() => scope.stop())
  const type = (keys: string[]) => {
    heard.length = 0
    field.focus()
    button.dispatchEvent(new Event('pointerdown', { bubbles: true }))
    menu.focus()
    for (const key of keys) menu.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
    // This timer is set after the one that moves the focus back, so it sees the final focus.
    return new Promise(done => setTimeout(() => done([...heard, document.activeElement === field])))
  }
  expect(await type(['n', 'o'])).toEqual(['n', 'o', false])
  expect(await type(['n', 'o', ' '])).toEqual(['n', 'o', 'Escape', true])
  // The first blank is held back from the menu because the field has text; with the "n" it becomes
  // a sentence.
  expect(await type([' ', 'n'])).toEqual(['Escape', true])
  expect(await type(['ArrowDown', ' ', 'n'])).toEqual(['ArrowDown', ' ', 'n', false])
})

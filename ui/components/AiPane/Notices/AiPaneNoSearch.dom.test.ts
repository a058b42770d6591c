/*
 * Checks where key presses go while the notice is open, and that Escape closes it once and gives
 * the focus back to the prompt.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import AiPaneNoSearch from './AiPaneNoSearch.vue'

test('text typed after the search shortcut never reaches the prompt', () => {
  document.body.innerHTML = '<textarea></textarea><div></div>'
  const [prompt, place] = [document.querySelector('textarea')!, document.querySelector('div')!]
  prompt.focus()
  let heard = 0
  // Counts key presses that bubble up to the body. The expected 0 covers all eight, Escape
  // included.
  document.body.addEventListener('keydown', () => heard++)
  const notice = mount(AiPaneNoSearch, { attachTo: place, global: { stubs: ['UIcon', 'UKbd'] } })
  const press = (key: string) =>
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
  for (const key of [...'price', 'Enter', 'Enter']) press(key)
  expect(document.activeElement).not.toBe(prompt)
  press('Escape')
  expect([heard, document.activeElement, notice.emitted('close')?.length]).toEqual([0, prompt, 1])
})

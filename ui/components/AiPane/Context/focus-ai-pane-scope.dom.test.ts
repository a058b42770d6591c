/*
 * Checks from which holders a new request may take the focus: the page, its own pane and its own
 * transcript give it up, while a button, a field or another thread's transcript keeps it.
 */
import { expect, test } from 'vitest'
import { focusAiPaneScope } from './focus-ai-pane-scope.ts'

test.each([
  { from: 'nothing', holder: null, takes: true },
  { from: 'its pane', holder: '[data-shortcut-scope]', takes: true },
  { from: 'its transcript', holder: '[data-ai-transcript]', takes: true },
  { from: 'a button in the transcript', holder: 'button', takes: false },
  { from: 'the prompt', holder: 'textarea', takes: false },
  { from: 'another thread', holder: '[data-other]', takes: false },
])('a request takes the focus from $from: $takes', ({ holder, takes }) => {
  document.body.innerHTML = `<div data-shortcut-scope="aiPane" tabindex="-1">
    <div data-ai-transcript tabindex="-1"><button></button></div><section tabindex="0"></section><textarea></textarea></div>
    <div data-ai-transcript data-other tabindex="-1"></div>`
  // Replacing the markup has removed whatever was focused before, so without a holder the focus is
  // on the page itself.
  if (holder) document.querySelector<HTMLElement>(holder)!.focus()
  expect(focusAiPaneScope(document.querySelector('section')!)).toBe(takes)
})

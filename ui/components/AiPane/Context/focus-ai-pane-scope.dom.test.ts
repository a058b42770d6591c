import { expect, test } from 'vitest'
import { focusAiPaneScope } from './focus-ai-pane-scope.ts'

test('a request that comes takes the keyboard from nobody, also not from who only reads', () => {
  document.body.innerHTML = `<div data-shortcut-scope="aiPane" tabindex="-1">
    <div data-ai-transcript tabindex="-1"></div><section tabindex="0"></section></div>`
  const [transcript, request] = document.querySelectorAll<HTMLElement>('[data-ai-transcript], section')
  transcript!.focus()
  expect(focusAiPaneScope(request!)).toBe(false)
  transcript!.blur()
  expect(focusAiPaneScope(request!)).toBe(true)
})

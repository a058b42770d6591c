import { ref } from 'vue'
import { expect, test } from 'vitest'
import { useThreadKeys } from './useThreadKeys.ts'

test('the key that answered a request sends nothing when it is pressed twice, and letters may be', () => {
  document.body.innerHTML = `<div id="thread">
    <section data-shortcut-scope="aiPendingInput" tabindex="0"></section><textarea></textarea></div>`
  const thread = document.querySelector<HTMLElement>('#thread')!
  const [request, prompt] = [thread.querySelector('section')!, thread.querySelector('textarea')!]
  const { ignoreSecondPress } = useThreadKeys({
    thread: { chatStatus: ref('ready'), session: ref(null) } as never,
    attention: { item: ref(null) } as never,
    root: () => thread,
    focusPrompt: () => {},
    isPromptEmpty: () => true,
    isActive: () => true,
    surface: () => 'pane',
    tellNoSearch: () => {},
  })
  thread.addEventListener('keydown', ignoreSecondPress, { capture: true })
  const isHeard = (place: HTMLElement, key: string, repeat = false) =>
    place.dispatchEvent(new KeyboardEvent('keydown', { key, repeat, bubbles: true, cancelable: true }))

  expect(isHeard(request, 'Enter')).toBe(true)
  expect(isHeard(prompt, 'Enter', true)).toBe(false)
  // Ctrl+Enter, twice.
  expect(isHeard(prompt, 'Control')).toBe(true)
  expect(isHeard(prompt, 'Enter')).toBe(false)
  expect(isHeard(prompt, 'Enter')).toBe(true)
  // Who writes on from the request.
  expect([isHeard(request, 'l'), isHeard(prompt, 'l')]).toEqual([true, true])
  expect([isHeard(request, '1'), isHeard(prompt, 'a'), isHeard(prompt, '1')]).toEqual([true, true, true])
})

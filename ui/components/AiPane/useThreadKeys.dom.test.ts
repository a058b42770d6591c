import { ref } from 'vue'
import { expect, test, vi } from 'vitest'
import { useThreadKeys } from './useThreadKeys.ts'

vi.mock('@/platform/toast-queue.ts', () => ({ useToastQueue: () => ({ add: () => {} }) }))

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

test('a word to search for in a thread is not written to the agent', () => {
  document.body.innerHTML = '<div id="thread" tabindex="0"></div>'
  const thread = document.querySelector<HTMLElement>('#thread')!
  let written = 0
  const { leaveOrEnterPrompt } = useThreadKeys({
    thread: { chatStatus: ref('ready'), session: ref(null) } as never,
    attention: { item: ref(null) } as never,
    root: () => thread,
    focusPrompt: () => written++,
    isPromptEmpty: () => true,
    isActive: () => true,
    surface: () => 'pane',
  })
  thread.addEventListener('keydown', leaveOrEnterPrompt)
  const press = (key: string, ctrlKey = false) =>
    thread.dispatchEvent(
      new KeyboardEvent('keydown', { key, code: `Key${key.toUpperCase()}`, ctrlKey, bubbles: true }),
    )
  press('a')
  expect(written).toBe(1)
  press('f', true)
  for (const letter of 'price') press(letter)
  expect(written).toBe(1)
})

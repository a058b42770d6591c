import { ref } from 'vue'
import { expect, test, vi } from 'vitest'
import { useThreadKeys } from './useThreadKeys.ts'

function openThread(inside: string, focusPrompt = () => {}) {
  document.body.innerHTML = `<div data-pane-id="other"><input></div><div id="thread">${inside}</div>`
  const thread = document.querySelector<HTMLElement>('#thread')!
  const keys = useThreadKeys({
    thread: { chatStatus: ref('ready'), session: ref(null) } as never,
    attention: { item: ref(null) } as never,
    root: () => thread,
    focusPrompt,
    isPromptEmpty: () => true,
    isActive: () => true,
    surface: () => 'pane',
    tellNoSearch: () => {},
  })
  thread.addEventListener('keydown', keys.ignoreSecondPress, { capture: true })
  thread.addEventListener('keydown', keys.leaveOrEnterPrompt)
  thread.addEventListener('focusin', keys.noteFocus)
  return thread
}

test('the key that answered a request sends nothing when it is pressed twice, and letters may be', () => {
  const thread = openThread(
    '<section data-shortcut-scope="aiPendingInput" tabindex="0"></section><textarea></textarea>',
  )
  const [request, prompt] = [thread.querySelector('section')!, thread.querySelector('textarea')!]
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

test('who answers by a key from another pane writes on there before the answer has arrived', () => {
  const thread = openThread(
    `<section data-shortcut-scope="aiPendingInput" tabindex="0"><button data-dock-answer></button></section>`,
  )
  const [request, origin] = [thread.querySelector('section')!, document.querySelector('input')!]
  const press = (key: string) =>
    document.activeElement!.dispatchEvent(
      new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }),
    )
  origin.focus()
  request.focus()
  press('1')
  request.querySelector('button')!.disabled = true
  // The same key twice is still the answer.
  expect(press('1')).toBe(false)
  expect(document.activeElement).toBe(request)
  press(' ')
  expect(document.activeElement).toBe(origin)
})

test('who answers by a key from where keys change what is selected goes on with the agent', () => {
  const focusPrompt = vi.fn<() => void>()
  const thread = openThread(
    `<section data-shortcut-scope="aiPendingInput" tabindex="0"><button data-dock-answer></button></section>`,
    focusPrompt,
  )
  const request = thread.querySelector('section')!
  const step = document.querySelector('[data-pane-id]')!.appendChild(document.createElement('button'))
  step.focus()
  request.focus()
  request.querySelector('button')!.disabled = true
  request.dispatchEvent(new KeyboardEvent('keydown', { key: 'g', bubbles: true, cancelable: true }))
  expect(focusPrompt).toHaveBeenCalled()
})

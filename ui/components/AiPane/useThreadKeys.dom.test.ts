/*
 * Checks which keydowns in a thread stay with a waiting request, which lead to the prompt and
 * which are swallowed as a second press of an answer. openThread() fills the page and attaches the
 * two handlers; the tests then dispatch synthetic keys and look at the focus callback, the focused
 * element or whether the event was cancelled.
 */
import { ref } from 'vue'
import { expect, test, vi } from 'vitest'
import { noteWayBack, takeWayBack } from '@/commands/shortcuts/way-to-request.ts'
import { useThreadKeys } from './useThreadKeys.ts'

/**
 * Replacing the body drops the thread of the test before together with its listeners. The other
 * pane's input is a place outside the thread.
 */
function openThread(inside: string, focusPrompt = () => {}) {
  document.body.innerHTML = `<div data-pane-id="other"><input></div><div id="thread" data-ai-thread-surface="pane">${inside}</div>`
  const thread = document.querySelector<HTMLElement>('#thread')!
  const keys = useThreadKeys({
    thread: { chatStatus: ref('ready'), session: ref(null) } as never,
    attention: { item: ref(null) } as never,
    root: () => thread,
    focusPrompt,
    enterPrompt: focusPrompt,
    isPromptEmpty: () => true,
    isActive: () => true,
    surface: () => 'pane',
    tellNoSearch: () => {},
  })
  // Capturing comes before bubbling, so a second press can be cancelled before the prompt or
  // leaveOrEnterPrompt gets it.
  thread.addEventListener('keydown', keys.ignoreSecondPress, { capture: true })
  thread.addEventListener('keydown', keys.leaveOrEnterPrompt)
  return thread
}

test('the key that answered a request sends nothing when it is pressed twice, and letters may be', () => {
  const thread = openThread(
    '<section data-shortcut-scope="aiPendingInput" tabindex="0"></section><textarea></textarea>',
  )
  const [request, prompt] = [thread.querySelector('section')!, thread.querySelector('textarea')!]
  // dispatchEvent() returns false once a listener has cancelled the event, so true means that the
  // key goes through. Without cancelable it would be true in every case.
  const isHeard = (place: HTMLElement, key: string, repeat = false) =>
    place.dispatchEvent(new KeyboardEvent('keydown', { key, repeat, bubbles: true, cancelable: true }))

  expect(isHeard(request, 'Enter')).toBe(true)
  expect(isHeard(prompt, 'Enter', true)).toBe(false)
  // Ctrl+Enter, twice.
  expect(isHeard(prompt, 'Control')).toBe(true)
  // Neither the repeat of the held key nor Control has used up the refusal: the first fresh Enter
  // is still refused, and the second goes through.
  expect(isHeard(prompt, 'Enter')).toBe(false)
  expect(isHeard(prompt, 'Enter')).toBe(true)
  // Who writes on from the request.
  expect([isHeard(request, 'l'), isHeard(prompt, 'l')]).toEqual([true, true])
  // The a in between ends the wait for a second press, so the 1 after it is text.
  expect([isHeard(request, '1'), isHeard(prompt, 'a'), isHeard(prompt, '1')]).toEqual([true, true, true])
})

test('what is typed after a press into a request is meant for the prompt, also a number and Enter', () => {
  const focusPrompt = vi.fn<() => void>()
  const thread = openThread(
    '<section data-shortcut-scope="aiPendingInput"><div tabindex="0"></div><button></button></section>',
    focusPrompt,
  )
  const request = thread.querySelector('section')!
  const isWritten = (place: Element, key = '3') => {
    focusPrompt.mockClear()
    place.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
    return focusPrompt.mock.calls.length > 0
  }
  // In order: the section, its div and its button. The digit stays with the section and the
  // button, while on the div it leads to the prompt.
  expect([request, ...request.children].map(place => isWritten(place))).toEqual([false, true, false])
  const number = document.createElement('input')
  number.type = 'number'
  request.append(number)
  expect([isWritten(number, '3'), isWritten(number, 'e')]).toEqual([false, true])
  request.dataset.byHand = ''
  expect([isWritten(request), isWritten(request, 'Enter')]).toEqual([true, true])
  const button = request.querySelector('button')!
  expect(isWritten(button)).toBe(true)
  // The marked div lies beside the button, not around it, and still makes the button keep the
  // digit again.
  request.querySelector('div')!.dataset.askUserFooter = ''
  expect(isWritten(button)).toBe(false)
})

test('Enter right after a request was answered by a press sends what was written below, after a key it does nothing', () => {
  const thread = openThread(
    `<section data-shortcut-scope="aiPendingInput" tabindex="0"><button data-dock-answer disabled></button></section>
    <div data-shortcut-scope="aiPanePrompt"><div role="textbox" tabindex="0"></div></div>`,
    () => prompt.focus(),
  )
  const prompt = thread.querySelector<HTMLElement>('[role="textbox"]')!
  const request = thread.querySelector('section')!
  const heard = vi.fn<() => void>()
  prompt.addEventListener('keydown', heard)
  const press = () =>
    request.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }))
  request.dataset.byHand = ''
  // False from press() says that the Enter was cancelled. With an empty byHand the prompt hears
  // nothing of it; with 'press' it gets one keydown.
  expect([press(), heard.mock.calls.length]).toEqual([false, 0])
  request.dataset.byHand = 'press'
  // A person presses a key again after a while.
  vi.spyOn(Event.prototype, 'timeStamp', 'get').mockReturnValue(performance.now() + 1000)
  expect([press(), heard.mock.calls.length]).toEqual([false, 1])
  // The mock sits on Event.prototype, so if it stayed, events in later tests would get its fixed
  // timeStamp.
  vi.restoreAllMocks()
})

test('letters that are typed on a diff or button of the answers, on what waits or beside them, are meant for the prompt', () => {
  const focusPrompt = vi.fn<() => void>()
  const thread = openThread(
    `<div data-ai-transcript><div tabindex="0"></div><button></button><input></div>
    <div class="ai-thread-asks"><button></button></div>
    <div data-thread-side><div role="tree"></div></div>`,
    focusPrompt,
  )
  const isWritten = (place: Element) => {
    focusPrompt.mockClear()
    place.dispatchEvent(new KeyboardEvent('keydown', { key: '2', bubbles: true }))
    return focusPrompt.mock.calls.length > 0
  }
  // In document order: the div, button and input of the transcript, the button below it and the
  // tree. The input alone keeps its 2.
  expect([...thread.querySelectorAll('#thread > div > *')].map(isWritten)).toEqual([
    true,
    true,
    false,
    true,
    true,
  ])
})

test('who types on before their answer has arrived writes to the agent, and one key leads back to where they were', () => {
  const focusPrompt = vi.fn<() => void>()
  const thread = openThread(
    `<section data-shortcut-scope="aiPendingInput" tabindex="0"><button data-dock-answer></button></section>
    <textarea></textarea>`,
    focusPrompt,
  )
  const [request, origin] = [thread.querySelector('section')!, document.querySelector('input')!]
  const press = (key: string) =>
    document.activeElement!.dispatchEvent(
      new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }),
    )
  const store = {
    state: { tabs: [{ id: 't', root: { kind: 'terminal', id: 'other' } }], glances: [], paneOverlays: [] },
    focusPane: vi.fn(),
    requestPaneFocus: vi.fn(),
    togglePaneFullscreen: vi.fn(),
  } as never
  origin.focus()
  noteWayBack(store, { tabId: 't', paneId: 'other' })
  request.focus()
  press('1')
  request.querySelector('button')!.disabled = true
  // The same key twice is still the answer.
  expect(press('1')).toBe(false)
  expect(focusPrompt).not.toHaveBeenCalled()
  press('g')
  expect(focusPrompt).toHaveBeenCalled()
  // focusPrompt is a mock that moves nothing, so the test moves the focus itself.
  thread.querySelector('textarea')!.focus()
  expect([takeWayBack(store), document.activeElement]).toEqual([true, origin])
  // Who turns to something else meanwhile has left for good.
  noteWayBack(store, { tabId: 't', paneId: 'other' })
  request.focus()
  origin.focus()
  // Focusing the origin directly has dropped the noted way back, so there is none to take.
  expect(takeWayBack(store)).toBe(false)
})

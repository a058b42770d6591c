/*
 * Mounts the composable in an app that draws nothing, then types letter by letter into whatever
 * has the focus, while fake timers stand in for the pauses. What counts is where the letters end
 * up: in a field's value, or in the description given to the mocked toast queue. That mock is
 * shared by the tests, so its calls are cleared before each one.
 */
import { createApp } from 'vue'
import { beforeEach, expect, test, vi } from 'vitest'

const toasts = vi.hoisted(() => ({ add: vi.fn<(toast: { description?: string }) => void>() }))
vi.mock('@/platform/toast-queue.ts', () => ({ useToastQueue: () => toasts }))
const { useCutOffSentence } = await import('./cut-off-sentence.ts')

const find = (selector: string) => document.querySelector<HTMLTextAreaElement>(selector)!
/** Letters that nobody keeps for themselves go where the keyboard is. */
function type(text: string): void {
  for (const key of text) {
    const holder = document.activeElement!
    const isHeard = holder.dispatchEvent(
      new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }),
    )
    // A cancelled key leaves the value as it was, which is how a held letter shows.
    if (isHeard && 'value' in holder) holder.value += key
  }
}
/** The browser takes the keyboard from it first. */
function takeAway(element: HTMLElement): void {
  // The composable begins its wait on `focusout`, so something must have the focus here.
  find(':focus').blur()
  element.remove()
}
beforeEach(() => {
  vi.useFakeTimers()
  toasts.add.mockClear()
  Object.assign(HTMLElement.prototype, { checkVisibility: () => true })
  Object.assign(document, {
    execCommand: (_: string, _showsUi: boolean, text: string) => (find(':focus').value += text) !== '',
  })
  document.body.innerHTML = `<section data-pane-id="task"><textarea></textarea></section>
    <section data-pane-id="agent"><textarea></textarea></section>`
  const app = createApp({ setup: useCutOffSentence, render: () => null })
  app.mount(document.createElement('div'))
  // Vitest runs this after the test. A composable left mounted would go on hearing keys on
  // `window`.
  return () => {
    app.unmount()
    vi.useRealTimers()
  }
})

test('the rest of a sentence whose field has gone reaches no other field, and all of it can be copied', () => {
  find('textarea').focus()
  type('Say he')
  takeAway(find('[data-pane-id="task"]'))
  find('[data-pane-id="agent"] textarea').focus()
  type('llo')
  expect(find('[data-pane-id="agent"] textarea').value).toBe('')
  vi.advanceTimersByTime(1000)
  expect(toasts.add).toHaveBeenCalledWith(expect.objectContaining({ description: 'Say hello' }))
  type('Next')
  expect(find('[data-pane-id="agent"] textarea').value).toBe('Next')
})

test('a field that is drawn anew has the whole sentence, and nothing is said', () => {
  find('textarea').focus()
  type('Say he')
  takeAway(find('textarea'))
  type('ll')
  find('[data-pane-id="task"]').innerHTML = '<textarea>Say he</textarea>'
  find('textarea').focus()
  // By now "ll" is held. This key finds the keyboard in the new field, so "ll" is inserted first,
  // giving "Say hell", and the "o" then lands by itself.
  type('o')
  expect(find('textarea').value).toBe('Say hello')
  vi.advanceTimersByTime(1000)
  expect(toasts.add).not.toHaveBeenCalled()
})

test('who has sent what they wrote goes on in what comes', () => {
  find('textarea').focus()
  type('Say hello')
  document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
  takeAway(find('[data-pane-id="task"]'))
  find('textarea').focus()
  type('Next')
  expect(find('textarea').value).toBe('Next')
})

test('what is typed on while a dialog closes after Enter is for the field below', () => {
  document.body.insertAdjacentHTML('beforeend', '<div data-dismissable-layer><input /></div>')
  find('input').focus()
  type('Name')
  document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
  // The value is now "NameN". Only what follows the sent "Name" is carried over, so "N" waits for
  // the next field.
  type('N')
  takeAway(find('[data-dismissable-layer]'))
  find('section').tabIndex = -1
  find('section').focus()
  // The pane is no field, so its focus must not use up the waiting "N".
  vi.advanceTimersByTime(1)
  find('textarea').focus()
  type('ext')
  expect(find('textarea').value).toBe('Next')
  expect(toasts.add).not.toHaveBeenCalled()
})

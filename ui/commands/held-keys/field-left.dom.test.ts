/*
 * Closes and opens the window within one page and checks which element has the keyboard then.
 * `pagehide` makes the code store the field and its caret, emptying the body takes the old page
 * away, and `open` loads the modules anew so that they read what was stored. Each test then draws
 * its own page and waits in real time, since the field is looked for every 40 ms.
 */
import { effectScope, reactive, ref } from 'vue'
import { expect, test, vi } from 'vitest'

vi.mock('@/platform/toast-queue.ts', () => ({ useToastQueue: () => ({ add: vi.fn() }) }))

const PANE = '<div data-pane-id="a"><input aria-label="Title"><textarea aria-label="Text"></textarea></div>'
const store = {
  state: reactive({ paneFocusRequest: null }),
  activePaneId: ref('a'),
  railComposerFocusPending: ref(false),
  visiblePaneIds: ref(new Set(['a'])),
}
const find = <Kind extends HTMLElement>(selector: string) => document.querySelector<Kind>(selector)!

const returnAtOnce = vi.fn()
const open = async () => {
  // What waits for a field lives in module variables. The reset drops them as a closed window
  // would, while `localStorage` keeps the stored field.
  vi.resetModules()
  const { useHeldKeys } = await import('./hear-keys.ts')
  effectScope().run(() => useHeldKeys(store as never, returnAtOnce))
}
const leaveText = async () => {
  await open()
  document.body.innerHTML = PANE
  const text = find<HTMLTextAreaElement>('textarea')
  text.value = 'from the !'
  text.focus()
  // The value has 10 characters and the caret stands at 9, so a rest of 1 is stored, and the caret
  // comes back at 10 - 1 = 9.
  text.setSelectionRange(9, 9)
  // It has to come before the body is emptied: the field is described from where the keyboard is.
  window.dispatchEvent(new Event('pagehide'))
  document.body.innerHTML = ''
  await open()
}

test('the keyboard is free at once when the inbox opens at another item than the one written in', async () => {
  const show = (subject: string) =>
    (document.body.innerHTML = `<div data-inbox-overlay><button></button><div data-subject="${subject}"><textarea></textarea></div></div>`)
  await open()
  show('ai:done')
  find('textarea').focus()
  window.dispatchEvent(new Event('pagehide'))
  document.body.innerHTML = ''
  await open()
  returnAtOnce.mockClear()
  // Another `data-subject` than the stored one ends the search at the next look and calls
  // `returnAtOnce`.
  show('ai:next')
  find('button').focus()
  expect(document.activeElement).toBe(document.body)
  await vi.waitFor(() => expect(returnAtOnce).toHaveBeenCalledOnce())
  find('button').focus()
  expect(document.activeElement).toBe(find('button'))
})

test('who presses elsewhere while the window opens goes on there', async () => {
  await leaveText()
  document.body.innerHTML = PANE
  const title = find('input')
  title.dispatchEvent(new Event('pointerdown', { bubbles: true }))
  title.focus()
  find<HTMLTextAreaElement>('textarea').value = 'from the !'
  // Two looks fit into 100 ms, and either would have taken the keyboard back.
  await new Promise(done => setTimeout(done, 100))
  expect(document.activeElement).toBe(title)
})

test('what is typed while the window opens follows the words in the field that was left, whatever is there first', async () => {
  document.execCommand = (_, __, text = '') => {
    const field = document.activeElement as HTMLTextAreaElement
    field.setRangeText(text, field.selectionStart, field.selectionEnd, 'end')
    return true
  }
  await leaveText()
  const type = (key: string) =>
    document.activeElement!.dispatchEvent(
      new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }),
    )
  type('m')
  document.body.innerHTML = PANE
  find('input').focus()
  type('i')
  // Its words come last.
  await new Promise(done => setTimeout(done, 100))
  expect(document.activeElement).toBe(document.body)
  find<HTMLTextAreaElement>('textarea').value = 'from the !'
  // It is drawn, but not shown before all around it is ready.
  find('[data-pane-id]').style.visibility = 'hidden'
  await new Promise(done => setTimeout(done, 100))
  expect(document.activeElement).toBe(document.body)
  find('[data-pane-id]').style.visibility = ''
  await vi.waitFor(() => expect(find<HTMLTextAreaElement>('textarea').value).toBe('from the mi!'))
  expect(document.activeElement).toBe(find('textarea'))
})

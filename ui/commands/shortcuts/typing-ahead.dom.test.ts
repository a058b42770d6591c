/*
 * Drives the listener for typing ahead with made-up key events on a page of two panes and one
 * dialog, and checks which keys are heard where they are pressed and which text arrives in the
 * end. Focus is moved by hand, as an opening pane or dialog would do it, and a fake clock lets the
 * settling and patience times run out. The listener is installed once and keeps its state in its
 * module, so that the tests share it; a pointer press after each one discards what is still
 * awaited or typed. The page is built anew before each test.
 */
import { computed, effectScope, reactive, ref } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  expectDialog,
  expectOpening,
  passKeyOn,
  tellDialogsAreWatched,
  useTypingAhead,
} from './typing-ahead.ts'

const scope = effectScope()
/**
 * Its watcher is synchronous and goes by the identity of the request: each new object counts as a
 * new one, and the token isn't read.
 */
const state = reactive({ paneFocusRequest: null as { paneId: string; token: number } | null })
const store = {
  state,
  activePaneId: computed(() => 'a'),
  railComposerFocusPending: ref(false),
  visiblePaneIds: computed((): ReadonlySet<string> => new Set(['a', 'b'])),
}
/**
 * Writes nothing into the fields, so the tests look at the calls instead of at values.
 */
const insertText = vi.fn<(command: string, showsUi: boolean, text: string) => boolean>()
const given = () => insertText.mock.calls.map(([, , text]) => text)
const find = (selector: string) => document.querySelector<HTMLElement>(selector)!

/** Whether the key does there what it usually does. */
function type(key: string, ctrlKey = false): boolean {
  // Without `cancelable` a held key would look like a heard one, and without `bubbles` the
  // keypress wouldn't reach the window.
  const init = { key, ctrlKey, bubbles: true, cancelable: true }
  const isHeard = document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', init))
  // As in a browser, a prevented keydown has no keypress. The focus is read again because a
  // keydown handler may have moved it.
  if (isHeard) document.activeElement!.dispatchEvent(new KeyboardEvent('keypress', init))
  return isHeard
}
const typeAll = (text: string) => [...text].map(key => type(key))

scope.run(() => useTypingAhead(store))
// Until then `expectOpening` counts as part of the start: it has more patience and doesn't get
// past its wait for the dialogs.
tellDialogsAreWatched()
beforeEach(() => {
  // The age of typed text is measured with `performance.now`, so that clock must advance together
  // with the timers.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  vi.stubGlobal('requestIdleCallback', (act: () => void) => setTimeout(act, 10))
  Object.assign(document, { execCommand: insertText })
  insertText.mockClear()
  document.body.innerHTML = `<section data-pane-id="a" data-shortcut-pane tabindex="-1"><textarea></textarea></section>
    <section data-pane-id="b" data-shortcut-pane tabindex="-1"><textarea></textarea></section>
    <div role="dialog"><button></button><input /></div>`
  find('[data-pane-id="a"] textarea').focus()
})
afterEach(() => {
  // Must come before the real timers return, as it clears a timeout of the fake clock.
  window.dispatchEvent(new Event('pointerdown'))
  vi.useRealTimers()
})

// Enter is kept as a line break, which is dropped in a field that is neither a terminal nor a
// search: "fi", Enter and "x y z" become "fix y z".
test('what is typed before a dialog is there goes into its field, and Enter sends nothing behind it', () => {
  expectDialog({ isWrittenIn: true })
  expect([...typeAll('fi'), type('Enter')]).toEqual([false, false, false])
  find('input').focus()
  // What has closed gives the keyboard back for a moment.
  find('[data-pane-id="a"] textarea').focus()
  expect(type('x')).toBe(false)
  // Its first button has the keyboard before the field.
  find('button').focus()
  expect(typeAll(' y z')).toEqual([false, false, false, false])
  find('input').focus()
  vi.advanceTimersByTime(200)
  expect(given()).toEqual(['fix y z'])
  expect(type('z')).toBe(true)
})

test('the keys of a dialog that has no field after all work soon, and what Tab leads to hears them at once', () => {
  expectDialog({ isWrittenIn: true })
  find('button').focus()
  expect(type('c')).toBe(false)
  // The dialog settles after 100 ms and has 700 ms more for its field, so the waiting ends at 800
  // ms.
  vi.advanceTimersByTime(1000)
  expect(type('c')).toBe(true)

  find('textarea').focus()
  expectDialog({ isWrittenIn: false })
  find('button').focus()
  // Tab ends the waiting. Otherwise the next letter, typed outside the dialog, would be kept for
  // it.
  type('Tab')
  find('textarea').focus()
  expect(type('c')).toBe(true)
})

test('a line that is begun before a slow terminal is there comes whole', () => {
  find('[data-pane-id="b"]').dataset.shortcutScope = 'terminalPane'
  state.paneFocusRequest = { paneId: 'b', token: 0 }
  for (const key of 'rm a') {
    type(key)
    // Four keys take 4000 ms, more than the 1500 ms a pane gets, but each key starts that time
    // anew.
    vi.advanceTimersByTime(1000)
  }
  find('[data-pane-id="b"]').focus()
  vi.advanceTimersByTime(200)
  type('b')
  // Too long for another pane, but a terminal keeps the text for 5000 ms.
  vi.advanceTimersByTime(3000)
  find('[data-pane-id="b"] textarea').focus()
  vi.advanceTimersByTime(200)
  expect(given()).toEqual(['rm ab'])
})

test('a command that is typed with its Enter before its terminal is there is run, the next one is begun', async () => {
  const field = find('[data-pane-id="b"] textarea')
  const run = vi.fn<(event: KeyboardEvent) => void>()
  field.addEventListener('keydown', run)
  find('[data-pane-id="b"]').dataset.shortcutScope = 'terminalPane'
  state.paneFocusRequest = { paneId: 'b', token: 2 }
  for (const key of ['l', 's', 'Enter', 'c', 'd']) type(key)
  field.focus()
  vi.advanceTimersByTime(200)
  // The Enter and the rest of the text follow in a microtask, after the line itself was inserted.
  await Promise.resolve()
  expect([given(), run.mock.calls.map(([{ key }]) => key)]).toEqual([['ls', 'cd'], ['Enter']])

  // Nobody knows for whom it was when nothing has opened.
  void expectOpening(() => {})
  for (const key of ['n', 'o', 'Enter']) type(key)
  vi.advanceTimersByTime(3000)
  await Promise.resolve()
  expect([given().at(-1), run.mock.calls.length]).toEqual(['no', 1])
})

test('what is typed for a pane waits until its field is there, unless the person goes there by hand', () => {
  state.paneFocusRequest = { paneId: 'b', token: 1 }
  expect([type('l'), type('Shift'), type('S'), type('Enter')]).toEqual([false, true, false, false])
  find('[data-pane-id="b"]').focus()
  vi.advanceTimersByTime(200)
  type('!')
  find('[data-pane-id="b"] textarea').focus()
  vi.advanceTimersByTime(200)
  expect(given()).toEqual(['lS!'])

  find('[data-pane-id="a"]').focus()
  type('l')
  // Discards the kept "l", which the "x" would otherwise bring into the field.
  type('Tab')
  find('[data-pane-id="a"] textarea').focus()
  type('x')
  expect(insertText).toHaveBeenCalledOnce()
})

test.each(['form', 'div role="dialog"'])(
  'what is typed while a <%s> is being sent stands in the field that takes its place',
  tag => {
    find('[data-pane-id="b"] textarea').outerHTML =
      `<${tag} id="sent" tabindex="-1"></${tag}><textarea></textarea>`
    find('#sent').focus()
    type('o')
    vi.advanceTimersByTime(500)
    // The keyboard is already inside pane b, so this request starts no waiting and the kept "o"
    // stays.
    state.paneFocusRequest = { paneId: 'b', token: 2 }
    find('[data-pane-id="b"]').focus()
    type('n')
    find('[data-pane-id="b"] textarea').focus()
    vi.advanceTimersByTime(200)
    expect(given()).toEqual(['on'])
  },
)

test('what opens nothing leaves the text where the person is, and what fails takes it along', async () => {
  void expectOpening(async () => expect(typeAll('on')).toEqual([false, false]))
  await vi.advanceTimersByTimeAsync(1000)
  expect(given()).toEqual(['on'])
  void expectOpening(async () => {
    typeAll('gone')
    return false
  })
  // The timers must advance asynchronously, because `expectOpening` awaits promises before it
  // calls off the waiting.
  await vi.advanceTimersByTimeAsync(1000)
  expect(type('x')).toBe(true)
  expect(given()).toEqual(['on'])
})

test('who writes on when a question comes instead presses no button with a blank', () => {
  find('button').focus()
  // The clock stands still, so the blank after "a" falls within the 600 ms of a sentence. The
  // first blank follows no letter and is heard.
  expect([type(' '), ...typeAll('a b')]).toEqual([true, true, false, true])
  find('[data-pane-id="a"]').focus()
  type('a')
  find('button').focus()
  expect(type(' ')).toBe(false)
})
test('letters find an entry of a menu and Enter chooses it, but a sentence chooses nothing', () => {
  document.body.innerHTML = '<div role="menu"><div role="menuitem" tabindex="0"></div></div>'
  find('[role="menuitem"]').focus()
  vi.advanceTimersByTime(1000)
  expect([type(' '), ...typeAll('fu'), type('Enter')]).toEqual([true, true, true, true])
  vi.advanceTimersByTime(1000)
  // The blank after "fix" makes it a sentence, and that holds until Enter as long as no pause
  // reaches 600 ms.
  expect([...typeAll('fix it'), type('Enter')]).toEqual([true, true, true, false, true, true, false])
})
test('after a letter that did something, Enter presses the button', () => {
  const button = find('button')
  button.focus()
  // A prevented keydown brings no keypress, so the "j" isn't noted as writing.
  button.addEventListener('keydown', event => event.key === 'j' && event.preventDefault(), { once: true })
  expect([type('j'), type('Enter')]).toEqual([false, true])
})

test('a key pressed twice means what stood there at first, and another one what stands there now', () => {
  const pressThen = (ctrlKey: boolean) => {
    type('Enter', ctrlKey)
    state.paneFocusRequest = { paneId: 'b', token: Math.random() }
    find('[data-pane-id="b"]').focus()
    vi.advanceTimersByTime(200)
    // Comes 200 ms after the first press, within the 400 ms of a double one, but without Ctrl:
    // after Ctrl+Enter it is another key.
    const isHeard = type('Enter')
    find('[data-pane-id="a"] textarea').focus()
    return isHeard
  }
  expect([pressThen(false), pressThen(true)]).toEqual([false, true])
})

test('the second half of a press that led to a field sends nothing there', () => {
  for (const before of ['button', 'input', '[data-pane-id="b"] textarea']) {
    find(before).focus()
    expect(type('Enter')).toBe(true)
    find('[data-pane-id="a"] textarea').focus()
    expect(type('Enter')).toBe(false)
    vi.advanceTimersByTime(500)
    // After 500 ms the first is a new press, and the second stays in the same field, so both
    // count.
    expect([type('Enter'), type('Enter')]).toEqual([true, true])
    vi.advanceTimersByTime(500)
  }
  // Another field of the same pane, too; only those of a terminal take turns.
  const pane = find('[data-pane-id="a"]')
  for (const scope of ['taskPane', 'terminalPane']) {
    pane.dataset.shortcutScope = scope
    pane.innerHTML = '<input /><textarea></textarea>'
    find('[data-pane-id="a"] input').focus()
    type('Enter', true)
    find('[data-pane-id="a"] textarea').focus()
    // In a terminal the pane counts as the place instead of the field, so here the keyboard hasn't
    // moved.
    expect(type('Enter', true)).toBe(scope === 'terminalPane')
    vi.advanceTimersByTime(500)
  }
})

test('the second half of a press that closed a dialog presses nothing behind it', () => {
  for (const ctrlKey of [false, true]) {
    vi.advanceTimersByTime(500)
    find('input').focus()
    expect(type('Enter', ctrlKey)).toBe(true)
    find('[data-pane-id="a"]').focus()
    // The dialog still stands; it is enough that the keyboard has left the one in which the first
    // half was pressed.
    expect(type('Enter', ctrlKey)).toBe(false)
    vi.advanceTimersByTime(500)
    expect(type('Enter', ctrlKey)).toBe(true)
  }
})

test('a blank that a list hands to the field beside it is written there', () => {
  const list = find('[data-pane-id="a"]')
  const field = find('[data-pane-id="a"] textarea')
  const written = vi.fn<(event: Event) => void>()
  field.addEventListener('keydown', written)
  list.focus()
  const passOn = (event: KeyboardEvent) => {
    // The copy bubbles from the field back through the list, and would be passed on again without
    // end.
    if (event.target !== list) return
    field.focus()
    passKeyOn(event)
  }
  list.addEventListener('keydown', passOn)
  expect(type(' ')).toBe(true)
  // Unless the copy was marked as passed on, it would pass for the second half of a press and be
  // withheld.
  expect(written).toHaveBeenCalledOnce()
})

test('what is looked for before the search is there is chosen by its Enter, and the rest is for what that opens', () => {
  const search = find('input')
  search.dataset.choosesByEnter = ''
  // Never settles, so the opening is still awaited when the next dialog is announced.
  const chosen = vi.fn<() => void>(() => void expectOpening(() => new Promise(() => {})))
  search.addEventListener('keydown', chosen, { once: true })
  expectDialog({ isWrittenIn: true })
  for (const key of ['t', 'o', 'Enter', 'B', 'u', 'y']) type(key)
  search.focus()
  vi.advanceTimersByTime(200)
  expect(chosen).toHaveBeenCalledOnce()
  // The search still has the keyboard, but its dialog is the layer in which the opening began, so
  // typing there doesn't call it off.
  typeAll(' it')
  document.body.insertAdjacentHTML('beforeend', '<div role="dialog"><input id="title" /></div>')
  // Takes over from the awaited opening, which is why the text typed so far isn't cleared.
  expectDialog({ isWrittenIn: true })
  find('#title').focus()
  vi.advanceTimersByTime(200)
  expect(given()).toEqual(['to', 'Buy it'])
})

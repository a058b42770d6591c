/*
 * Plays what a person types and presses against the window's listeners and compares what has
 * become of it. Each entry of `cases` has an act and what must be left of it: the text of the
 * fields by their ids, what buttons and menus heard, and the text last offered to be copied. The
 * listeners are set up once, so module state and the store go from case to case, and a press and
 * ten seconds after each one let pending words run out. The clock is faked and moves by `wait`.
 */
import { effectScope, reactive, ref } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { isWriting, noteTurning } from '@/platform/hand.ts'

/**
 * `vi.mock` is lifted above the imports, so the object its factory hands out has to be lifted as
 * well. Each call of `useToastQueue` gives this same one, which lets the tests read the last
 * toast.
 */
const toasts = vi.hoisted(() => ({
  add: vi.fn<(toast: { description: string }) => void>(),
  remove: () => {},
}))
vi.mock('@/platform/toast-queue.ts', () => ({ useToastQueue: () => toasts }))
const { useHeldKeys } = await import('./hear-keys.ts')
const { dropNextAnswer } = await import('../shortcuts/answer-too-soon.ts')
const { focusComingRequest } = await import('../shortcuts/way-to-request.ts')
const { turnFromQuestion } = await import('./question-above.ts')
const {
  expectDialog,
  expectEnd,
  expectField,
  expectOpening,
  mayTakeKeyboard,
  passKeyOn,
  tellDialogsAreWatched,
} = await import('./waiting-words.ts')

type Field = HTMLElement & { value?: string }
const find = (selector: string) => document.querySelector<Field>(selector)!
const state = reactive({
  keptTexts: [] as string[],
  paneFocusRequest: null as { paneId: string; token: number } | null,
})
const store = {
  state,
  activePaneId: ref('a'),
  railComposerFocusPending: ref(false),
  visiblePaneIds: ref(new Set(['a', 'b'])),
}
// `#A` is looked up at each call, because the page is drawn anew before each case while the
// listeners are set up once.
effectScope().run(() => useHeldKeys(store as never, () => find('#A').focus()))
tellDialogsAreWatched()

/** Where Enter was pressed, and what buttons and menus were told. */
let heard: string[] = []
/**
 * The text goes to the end and not to a caret, so a field shows in which order it came. The
 * `input` event clears `last.press`, after which an Enter counts as a first press again.
 */
function insert(text: string): boolean {
  const field = document.activeElement as Field
  field.value += text
  return field.dispatchEvent(new Event('input', { bubbles: true }))
}
/** As a keyboard does it: what nobody keeps is written in the field, or presses the button. */
function press(key: string, isHeldWithCtrl = false, repeat = false): void {
  const init = { key, ctrlKey: isHeldWithCtrl, repeat, bubbles: true, cancelable: true }
  // A key that a listener cancels ends here, as in a browser, which sends no `keypress` after it.
  if (!document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', init))) return
  // Asked once more, since `keydown` may have moved the keyboard: the rest of the key then reaches
  // the new holder.
  const holder = document.activeElement as Field
  // Tab, F2 and letters with Ctrl end with their `keydown`. Enter goes on, also with Ctrl, so that
  // `heard` can have it either way.
  if (key !== 'Enter' && (key.length > 1 || isHeldWithCtrl)) return
  if (!holder.dispatchEvent(new KeyboardEvent('keypress', init))) return
  // Buttons have a `value` too and must be left out. A section has none: it hears Enter, but a
  // letter typed there leaves no trace.
  if ('value' in holder && !holder.matches('button') && key !== 'Enter') insert(key)
  else if (key === 'Enter' || holder.matches('button, [role="menu"], [role="listbox"]'))
    heard.push(`${holder.id || 'menu'} ${key}`)
}
const type = (text: string) => [...text].forEach(key => press(key === '\n' ? 'Enter' : key))
const focus = (selector: string) => find(selector).focus()
/**
 * The default is within `TWICE_MS` (400), so a case that wants the same key to count anew waits
 * 500.
 */
const wait = (ms = 200) => vi.advanceTimersByTimeAsync(ms)
const ask = (paneId: string) => {
  noteTurning()
  state.paneFocusRequest = { paneId, token: Math.random() }
}
/**
 * No `click` event is sent, so `onclick` and the window's `click` listener stay quiet. A case that
 * needs them calls `click()` on the element.
 */
const click = (selector: string) => {
  find(selector).dispatchEvent(new Event('pointerdown', { bubbles: true }))
  focus(selector)
}
/**
 * The event doesn't bubble, but the listeners on `document` capture and hear it nonetheless. It
 * returns false when one of them prevented the event.
 */
const tell = (name: string, layer = '[role="dialog"]') =>
  find(layer).dispatchEvent(new Event(`focusScope.autoFocusOn${name}`, { cancelable: true }))
const add = (html: string) => document.body.insertAdjacentHTML('beforeend', html)
/** The browser takes the keyboard from it first. */
function remove(selector: string): void {
  // The field must still be in the page as it loses the keyboard: `noteLeaving` reads its text and
  // its place at `focusout`.
  find(`${selector}:focus, ${selector} :focus`)?.blur()
  find(selector).remove()
}

// `performance` has to move along with the timeouts, or measured times would not agree with what
// `wait` lets pass.
vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
beforeEach(() => {
  // Idle work runs 10 ms later on the faked clock, so that `wait` brings it about.
  vi.stubGlobal('requestIdleCallback', (act: () => void) => setTimeout(act, 10))
  Object.assign(document, {
    // `selectAll` empties the field at once, which comes to the same as marking everything if text
    // is inserted next.
    execCommand: (command: string, _: boolean, text: string) =>
      command === 'selectAll' ? Object.assign(document.activeElement!, { value: '' }) : insert(text),
  })
  Object.assign(HTMLElement.prototype, { checkVisibility: () => true })
  // Pane `a` has the field, a button beside it, one that sends its words and one that answers a
  // request; `elsewhere`, `list` and `allow` lie outside it. What a letter typed on each of them
  // does depends on that place.
  document.body.innerHTML = `
    <section id="a" data-pane-id="a" data-shortcut-pane tabindex="-1"><textarea id="A"></textarea>
      <button id="beside"></button><button id="send" data-sends-words></button>
      <div data-shortcut-scope="aiPendingInput"><button id="answer"></button></div></section>
    <section id="b" data-pane-id="b" data-shortcut-pane tabindex="-1"><textarea id="B"></textarea>
      <button id="elsewhere"></button></section>
    <aside data-window-part="explorer"><button id="list" role="tab"></button></aside>
    <aside data-shortcut-scope="aiRailPane"><button id="allow"></button></aside>`
  focus('#A')
})
afterEach(async () => {
  // The `pointerdown` gives up what is still awaited and ends a cut-off sentence, and the ten
  // seconds let timers run out. Toasts and `heard` are cleared last, as this may still add to
  // them.
  document.body.dispatchEvent(new Event('pointerdown', { bubbles: true }))
  await wait(10_000)
  toasts.add.mockClear()
  heard = []
})

const DIALOG =
  '<div role="dialog" tabindex="-1" data-dismissable-layer><button id="ok"></button><input id="D" /></div>'
const QUESTION = '<div role="dialog" tabindex="-1" data-dismissable-layer><button id="ok"></button></div>'
/**
 * `asks` can have the keyboard and matches `REQUEST` in `isSecondHalf`; `P` is the prompt in the
 * same thread.
 */
const REQUEST = `<div data-ai-thread-surface><b id="asks" tabindex="0" data-shortcut-scope="aiPendingInput"></b>
  <div data-shortcut-scope="aiPanePrompt"><input id="P" role="textbox" /></div></div>`
/**
 * It has no id, so `press` notes it as `menu` in `heard`.
 */
const MENU = '<div role="menu" data-state="open" tabindex="-1"></div>'

/** What is done, and what stands in the fields in the end; `heard` by others, `copy` what is offered to be copied. */
const cases: Record<string, [act: () => unknown, seen: Record<string, string>]> = {
  // Something is to open.
  'what is typed before a dialog is there goes into its field, and Enter sends nothing behind it': [
    async () => {
      add(DIALOG)
      expectDialog({ isWrittenIn: true })
      // The pieces add up: `fi` + `x` + ` y z` + `!` is `fix y z!`. The Enter is dropped, since
      // nothing may be heard.
      type('fi\n')
      focus('#D')
      // What has closed gives the keyboard back for a moment.
      focus('#A')
      type('x')
      // Its first button has the keyboard before the field.
      focus('#ok')
      type(' y z')
      focus('#D')
      await wait()
      type('!')
    },
    { D: 'fix y z!' },
  ],
  'an Enter that closes a list does not press the button that has the keyboard by then': [
    () => {
      add('<div role="listbox"><b id="row" tabindex="0"></b></div>')
      // `pressedOn` is the row, but the `keypress` goes to `#beside`. The listener sees that the
      // two differ and cancels it, so nothing is heard.
      find('#row').onkeydown = () => focus('#beside')
      focus('#row')
      press('Enter')
    },
    {},
  ],
  'the keys of a dialog that has no field after all work soon': [
    async () => {
      add(QUESTION)
      expectDialog({ isWrittenIn: true })
      focus('#ok')
      // Kept for a field that doesn't come. One `c` out of two is heard: after a second the keys
      // work at the button again.
      type('c')
      await wait(1000)
      type('c')
    },
    { heard: 'ok c' },
  ],
  'a dialog that nobody told of begins at a button, and the first letters are for its field': [
    () => {
      add(DIALOG)
      focus('#ok')
      // The button hears both letters, and the `keypress` listener hands them to
      // `keepTypedNowhere` as well. So they stand in `#D` before `me`.
      type('Na')
      focus('#D')
      type('me')
    },
    { D: 'Name', heard: 'ok N, ok a' },
  ],
  'who goes on by key before the field of a new pane is there stays where that led, and is heard there': [
    async () => {
      ask('b')
      find('#A').onkeydown = () => focus('#answer')
      press('y', true)
      await wait(1000)
      // The answer must be no, as Ctrl+Y has led to `#answer` by then: had the pane been let in,
      // the `c` would stand in `B`.
      if (mayTakeKeyboard('b')) focus('#B')
      type('c')
    },
    { heard: 'answer c' },
  ],
  'what gives the keyboard back as it closes takes nothing from the new pane for which somebody types on': [
    async () => {
      focus('#list')
      ask('b')
      type('l')
      // No key led here, so the pane may still take the keyboard, and `l` and `s` both reach `B`.
      focus('#beside')
      await wait(100)
      if (mayTakeKeyboard('b')) focus('#B')
      await wait()
      type('s')
    },
    { B: 'ls' },
  ],
  'who is led on by a key that was kept for later is not called back to a pane that comes late': [
    () => {
      focus('#list')
      ask('b')
      find('#list').addEventListener('keydown', () => focus('#beside'), { once: true })
      passKeyOn(new KeyboardEvent('keydown', { key: 'F2', bubbles: true }))
      if (mayTakeKeyboard('b')) focus('#B')
      // Not a key is noted here but who has the keyboard in the end.
      heard.push(document.activeElement!.id)
    },
    { heard: 'beside' },
  ],
  'what Tab leads to hears its keys at once': [
    () => {
      add(DIALOG)
      expectDialog({ isWrittenIn: false })
      focus('#ok')
      press('Tab')
      focus('#A')
      // No time has passed since the dialog was announced: the Tab alone ends the waiting for it.
      type('c')
    },
    { A: 'c' },
  ],
  'what is looked for before the search is there is chosen by its Enter, and the rest is for what that opens':
    [
      async () => {
        add(DIALOG)
        const search = find('#D')
        search.dataset.choosesByEnter = ''
        // The promise never settles: `Buy it` gets to `#title` because that dialog is announced,
        // not because the opening ends.
        const choose = ({ key }: KeyboardEvent) =>
          key === 'Enter' && void expectOpening(() => new Promise(() => {}))
        search.addEventListener('keydown', choose)
        expectDialog({ isWrittenIn: true })
        type('to\nBuy')
        focus('#D')
        await wait()
        noteTurning()
        type(' it')
        add('<div role="dialog"><input id="title" /></div>')
        expectDialog({ isWrittenIn: true })
        focus('#title')
        await wait()
      },
      { D: 'to', title: 'Buy it' },
    ],
  'what is typed while a form is sent is for whatever has the keyboard then, however long that takes': [
    async () => {
      find('#A').value = 'A title'
      noteTurning()
      focus('#a')
      let end = () => {}
      // The executor hands out its `done` as the promise is made, so the sending lasts until
      // `end()`, after 1000 + 9000 ms.
      const sent = expectEnd(() => new Promise<void>(done => (end = done)))
      await wait(1000)
      // It begins without a blank, so it goes on a line of its own below the title.
      type('and more')
      await wait(9000)
      end()
      await sent
      focus('#A')
      await wait()
    },
    { A: 'A title\nand more' },
  ],
  'a blank moves nothing in the middle of a sentence that is typed where no field is': [
    async () => {
      focus('#b')
      // A blank that got here would be cancelled and go no further, so the one in the copied text
      // must have been kept before.
      find('#b').addEventListener('keydown', event => event.key === ' ' && event.preventDefault())
      type('Nightly tests')
      await wait(6000)
    },
    { copy: 'Nightly tests' },
  ],
  'what is typed for a pane waits until its field is there': [
    async () => {
      ask('b')
      // Outside a terminal the Enter is dropped: `B` gets `lS!`, and nothing is heard.
      type('lS\n')
      focus('#b')
      await wait()
      type('!')
      focus('#B')
      await wait()
    },
    { B: 'lS!' },
  ],
  'who goes on by Tab in a pane without a field is heard there': [
    async () => {
      focus('#a')
      type('l')
      // The Tab leaves the `l` behind, and no field gets it afterwards.
      press('Tab')
      focus('#A')
      type('x')
      await wait()
    },
    { A: 'x' },
  ],
  'what is typed as a page closes is for where the keyboard goes then, but not after another command': [
    async () => {
      // Two rounds, and `B` ends with a single `Go`: in the second, Ctrl+1 comes after the text,
      // which is let go with it.
      for (const ends of [() => {}, () => press('1', true)]) {
        find(':focus').blur()
        type('Go')
        ends()
        ask('b')
        focus('#B')
        await wait()
      }
    },
    { B: 'Go' },
  ],
  'a line that is begun before a slow terminal is there comes whole': [
    async () => {
      find('#b').dataset.shortcutScope = 'terminalPane'
      ask('b')
      for (const key of 'rm a') {
        type(key)
        await wait(1000)
      }
      focus('#b')
      await wait()
      type('b')
      // More than seven seconds go by from the first letter to the field: 4 × 1000 + 200 + 3000
      // ms.
      await wait(3000)
      focus('#B')
      await wait()
    },
    { B: 'rm ab' },
  ],
  'a command that is typed with its Enter before its terminal is there is run, the next one is begun': [
    async () => {
      find('#b').dataset.shortcutScope = 'terminalPane'
      // Keys that are played back don't go through `press`, so the field notes them itself. Enter
      // alone shows up, as `ls` and `cd` are inserted as text.
      find('#B').addEventListener('keydown', ({ key }) => heard.push(`B ${key}`))
      ask('b')
      type('ls\ncd')
      focus('#B')
      await wait()
    },
    { B: 'lscd', heard: 'B Enter' },
  ],
  'what opens nothing leaves the text where the person is, and runs nothing': [
    async () => {
      find('#a').dataset.shortcutScope = 'terminalPane'
      // The act returns nothing that opens. Its text goes to `#A`, and the Enter is dropped, since
      // it would run a line in a terminal.
      void expectOpening(() => type('no\n'))
      await wait(3000)
    },
    { A: 'no' },
  ],
  'what is typed behind a key to another place is not for the field that was left with the window': [
    async () => {
      noteTurning()
      // `B` is the field that was left. Ctrl+1 ends the waiting for it, and as nobody acts on that
      // key here, the text is written in `#A`, which still has the keyboard.
      expectField(holder => holder.id === 'B')
      press('1', true)
      type('on')
      focus('#B')
      await wait()
    },
    { A: 'on' },
  ],
  'a letter that is faster than the dialog of a command stands before the next one': [
    async () => {
      void expectOpening(async () => {
        type('a')
        add(DIALOG)
        focus('#D')
        // Typed into the field while the `a` is still kept, which has to be put in first.
        type('b')
      })
      await wait()
    },
    { D: 'ab' },
  ],
  'what fails takes its text along': [
    async () => {
      void expectOpening(async () => {
        type('gone')
        // False tells that it failed, and the text meant for it goes too: a second later `#A` has
        // the `x` alone.
        return false
      })
      await wait(1000)
      type('x')
    },
    { A: 'x' },
  ],
  // Nobody writes, and a key could press what has come.
  'who writes on when a question comes instead presses no button with a blank': [
    () => {
      add(QUESTION)
      focus('#ok')
      // The first blank comes before any letter and presses the button. The one after `a` is in a
      // sentence and is held back.
      type(' a b')
      focus('#a')
      type('a')
      focus('#ok')
      // The letter typed in `#a` just before counts as well, although the keyboard has moved
      // since.
      type(' ')
    },
    { heard: 'ok  , ok a, ok b' },
  ],
  'letters find an entry of a menu and Enter chooses it, but a sentence chooses nothing': [
    async () => {
      add(MENU)
      focus('[role="menu"]')
      type(' fu\n')
      await wait(1000)
      // `fu` has no blank between its letters, so its Enter chooses. `fix it` finds no entry,
      // which sets `isSentence`, and its Enter does nothing.
      type('fix it\n')
    },
    { heard: 'menu  , menu f, menu u, menu Enter, menu f, menu i, menu x, menu i, menu t' },
  ],
  'a name of several words finds its entry of a menu, also beside a sentence that was left': [
    async () => {
      add(MENU)
      // Both names begin with `3 b`; not before the `i` does one of them alone match.
      find('[role="menu"]').innerHTML =
        '<b tabindex="-1" role="option">3 boxes</b><b tabindex="-1" role="option" id="big">3 big panes</b>'
      type('Say')
      click('#beside')
      focus('[role="menu"]')
      type('3 ')
      // Less than `SEARCH_MS` (1000), so `big p` is added to the `3 ` that was typed before.
      await wait(700)
      type('big p\n')
    },
    { A: 'Say', heard: 'menu 3, big Enter' },
  ],
  'letters look for an entry also where one is marked, though a button beside the sentence was pressed before':
    [
      () => {
        type('Say')
        click('#beside')
        add(MENU.replace('></div>', '><button role="menuitem" id="entry"></button></div>'))
        focus('#entry')
        type('re')
      },
      { A: 'Say', heard: 'entry r, entry e' },
    ],
  'Backspace takes back letters that stand nowhere, and deletes what is marked there only later': [
    async () => {
      focus('#elsewhere')
      find('#elsewhere').addEventListener('keydown', ({ key }) => key === 'Backspace' && heard.push(key))
      type('ab')
      // Within `CORRECTING_MS` (2000). The first Backspace renews `writtenAt`, so the second is
      // kept from the button too; the third, 2500 ms later, reaches it.
      await wait(1000)
      press('Backspace')
      press('Backspace')
      await wait(2500)
      press('Backspace')
    },
    { heard: 'elsewhere a, elsewhere b, Backspace' },
  ],
  'after a letter that did something, Enter presses the button': [
    () => {
      focus('#elsewhere')
      // A cancelled `keydown` has no `keypress`, so `noteLetter` isn't reached, and the Enter
      // isn't taken for a part of a sentence.
      find('#elsewhere').addEventListener('keydown', event => event.key === 'j' && event.preventDefault())
      type('j\n')
    },
    { heard: 'elsewhere Enter' },
  ],
  'a key pressed twice means what stood there at first, and another one what stands there now': [
    async () => {
      // Without Ctrl both presses are `false Enter`, 200 ms apart, and the second is dropped. With
      // Ctrl the first is `true Enter`, so the plain one after it is heard in `b`.
      for (const isHeldWithCtrl of [false, true]) {
        focus('#A')
        press('Enter', isHeldWithCtrl)
        ask('b')
        focus('#b')
        await wait()
        press('Enter')
        await wait(500)
      }
    },
    { heard: 'A Enter, A Enter, b Enter' },
  ],
  'the second half of a press that led to a field sends nothing there': [
    async () => {
      for (const before of ['#beside', '#B']) {
        focus(before)
        press('Enter')
        focus('#A')
        // Dropped, as `#A` is another place than the one in `last`, which stays unchanged.
        press('Enter')
        await wait(500)
        // 500 ms after the press before, the first counts anew. The second follows at once, but in
        // the same field, where that is allowed.
        type('\n\n')
        await wait(500)
      }
    },
    { heard: 'beside Enter, A Enter, A Enter, B Enter, A Enter, A Enter' },
  ],
  'the second half of an answer that led back to a field does nothing there, nor does its key while it is held':
    [
      async () => {
        add(REQUEST)
        for (const key of ['1', 'Enter']) {
          press('Tab')
          focus('#asks')
          press(key)
          focus('#A')
          // Both come within 400 ms of the answer and are dropped. The `1` in `#A` is the one
          // pressed 700 ms later.
          if (key === '1') type('11')
          await wait(700)
          // A held Enter has `repeat` set and is dropped however late it comes; the `1` isn't a
          // repeat and is written.
          press(key, false, key === 'Enter')
        }
      },
      { A: '1', heard: 'asks Enter' },
    ],
  'the second half of an answer that led back to a button does not press it, nor does its key while it is held':
    [
      async () => {
        focus('#answer')
        press('Enter')
        focus('#elsewhere')
        press('Enter')
        await wait(500)
        // The repeat is dropped and moves `last.at` on, so time counts from here: 500 ms later
        // Enter presses the button.
        press('Enter', false, true)
        await wait(500)
        press('Enter')
      },
      { heard: 'answer Enter, elsewhere Enter' },
    ],
  'another field of the same pane is another place, only those of a terminal take turns': [
    async () => {
      find('#a').insertAdjacentHTML('beforeend', '<input id="A2" />')
      for (const scope of ['taskPane', 'terminalPane']) {
        // In a task pane `#A` is another place than `#A2`, and its Ctrl+Enter is dropped. In a
        // terminal `isSecondHalf` takes the pane as the place of both, and both are heard.
        find('#a').dataset.shortcutScope = scope
        for (const field of ['#A2', '#A']) {
          focus(field)
          press('Enter', true)
        }
        await wait(500)
      }
    },
    { heard: 'A2 Enter, A2 Enter, A Enter' },
  ],
  'the second half of a press that closed a dialog presses nothing behind it': [
    async () => {
      add(DIALOG)
      focus('#D')
      press('Enter')
      // The dialog stays in the page here: for `hasClosed` it is enough that the keyboard is
      // outside `last.dialog`.
      focus('#a')
      press('Enter')
      await wait(500)
      press('Enter')
    },
    { heard: 'D Enter, a Enter' },
  ],
  'a blank that a list hands to the field beside it is written there': [
    () => {
      focus('#a')
      const passOn = (event: KeyboardEvent) => {
        // The key that is passed on bubbles from `#A` up to this same listener, which would hand
        // it on again without this check.
        if (event.target !== find('#a')) return
        focus('#A')
        passKeyOn(event)
      }
      find('#a').addEventListener('keydown', passOn)
      type(' ')
    },
    { A: ' ' },
  ],
  // A button or menu beside a sentence.
  'who presses a button beside a sentence and writes on is back in it, with Enter they mean the button': [
    () => {
      click('#beside')
      // With nothing written in `#A` yet, the blank and the Enter both press the button.
      type(' \n')
      type('3')
      click('#list')
      type('w')
      click('#beside')
      // Now `3w` stands in `#A`, and the blank is written behind it.
      type(' ')
      click('#beside')
      find('#beside').replaceWith()
      focus('#A')
      find('#A').blur()
      type('!')
    },
    { A: '3w !', heard: 'beside  , beside Enter' },
  ],
  'a digit is an answer to a request, and who walks on by Tab means the buttons': [
    () => {
      click('#answer')
      type('1')
      focus('#A')
      click('#beside')
      // Without this the `w` would go on in `#A`, as the `3` does in the case before.
      press('Tab')
      type('w')
    },
    { heard: 'answer 1, beside w' },
  ],
  'other buttons, and what sends the sentence, have nothing to do with it': [
    () => {
      // `elsewhere` is in another pane, `allow` outside both, and `send` has `data-sends-words`:
      // for each of them `#A` stays empty.
      for (const button of ['#elsewhere', '#allow', '#send']) {
        focus('#A')
        click(button)
        type('w')
      }
    },
    { heard: 'elsewhere w, allow w, send w' },
  ],
  'who sends a message away goes on where they were': [
    () => {
      add('<ol class="velmora-toast-overlay"><li><button id="undo"></button></li></ol>')
      click('#undo')
      // This sends a `click`, which the window's listener hears: `leave` takes the keyboard from
      // the button, and `returnAtOnce` puts it in `#A`.
      find('#undo').click()
      type('w')
    },
    { A: 'w' },
  ],
  ...Object.fromEntries(
    ['menu', 'listbox'].map(role => [
      `a sentence typed in a ${role} beside the one that was left closes it and goes on there, a single word searches`,
      [
        async () => {
          const menu = `[role="${role}"]`
          add(MENU.replace('menu', role))
          find(menu).addEventListener('keydown', ({ key }) => key === 'Escape' && tell('Unmount', menu))
          type('Say ')
          // `no` is a search and stays in the menu. `no one` and ` else` have a blank and go on in
          // the field: `Say ` + `no one` + ` else`. The menu hears the letters before the first
          // blank.
          for (const text of ['no', 'no one', ' else']) {
            focus('#A')
            click('#beside')
            focus(menu)
            type(text)
            await wait()
          }
          focus('#A')
          click('#beside')
          focus(menu)
          press('ArrowDown')
          await wait(1000)
          type('n')
          // What a key opens has nothing to do with the sentence.
          focus('#A')
          click('#beside')
          press('F10')
          focus(menu)
          await wait(1000)
          // It has a blank like `no one`, yet nothing is written: F10 came between the button and
          // this menu, which hears `r` and `s`.
          type('r s')
        },
        { A: 'Say no one else', heard: 'menu n, menu o, menu n, menu o, menu n, menu r, menu s' },
      ],
    ]),
  ),
  // A dialog over a sentence.
  'what is written on when a question comes is no answer to it, and stands in the sentence afterwards': [
    async () => {
      type('We')
      add(QUESTION)
      tell('Mount')
      type(' and om')
      press('Backspace')
      type('n\nthen that\n')
      // The wrong `m` is taken back, the Enter between the lines has become a blank, and the last
      // one leaves nothing behind.
      expect(find('[role="dialog"]').dataset.keptWords).toBe(' and on then that')
      press('Escape')
      await wait(9000)
      tell('Unmount')
      remove('[role="dialog"]')
      await wait()
    },
    { A: 'We and on then that' },
  ],
  'who marks all of it when a question comes replaces it, but loses nothing by that alone': [
    async () => {
      const ask = async (answer: () => void) => {
        type('We')
        add(QUESTION)
        tell('Mount')
        answer()
        tell('Unmount')
        remove('[role="dialog"]')
        await wait()
      }
      // Ctrl+A with nothing typed after it replaces nothing.
      await ask(() => (type(' go. '), press('a', true)))
      // ArrowRight takes the mark back, so ` on. ` is added.
      await ask(() => (press('a', true), press('ArrowRight'), type(' on. ')))
      expect(find('#A').value).toBe('We go. We on. ')
      // Text after the mark replaces the whole field, with all that the earlier rounds wrote
      // there.
      await ask(() => (type(' on'), press('a', true), type('Stay')))
    },
    { A: 'Stay' },
  ],
  'on a Mac that key leads to the beginning of the line, and replaces nothing': [
    async () => {
      // With this agent Ctrl+A doesn't mark everything, so ` go` is added to `We`. It is put back
      // at the end, since later cases share the `navigator`.
      const agent = vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('Macintosh')
      type('We')
      add(QUESTION)
      tell('Mount')
      press('a', true)
      type(' go')
      tell('Unmount')
      remove('[role="dialog"]')
      await wait()
      agent.mockRestore()
    },
    { A: 'We go' },
  ],
  'so is one that was left for the menu from which somebody asked for that question': [
    async () => {
      type('We')
      click('#beside')
      add(MENU)
      focus('[role="menu"]')
      add(QUESTION)
      tell('Mount')
      remove('[role="menu"]')
      focus('#ok')
      // This key the dialog itself takes for a slip.
      find('#ok').addEventListener('keydown', event => event.preventDefault(), { once: true })
      type(' go on')
      tell('Unmount')
      remove('[role="dialog"]')
      await wait()
    },
    { A: 'We go on' },
  ],
  'so is a sentence that begins just as the question stands there, but not what answers it later': [
    async () => {
      press('Enter')
      add(QUESTION)
      tell('Mount')
      focus('#ok')
      type('We ')
      tell('Unmount')
      remove('[role="dialog"]')
      await wait()
      press('Enter')
      await wait(500)
      add(QUESTION)
      tell('Mount')
      focus('#ok')
      await wait(2000)
      // More than two seconds after the Enter in `#A` the `y` is for the button. The Enter right
      // behind that letter isn't heard.
      type('y\n')
    },
    { A: 'We ', heard: 'A Enter, A Enter, ok y' },
  ],
  'what is typed on after Enter in a dialog is for the field below, however long the dialog takes': [
    async () => {
      add(DIALOG)
      focus('#D')
      // The `N` comes while `#D` still has the keyboard, `ex` when the dialog has it, and `t` in
      // `#A`: together they are `Next`.
      type('Name\nN')
      find('#D').toggleAttribute('disabled')
      focus('[role="dialog"]')
      type('ex')
      await wait(4000)
      tell('Unmount')
      remove('[role="dialog"]')
      focus('#a')
      focus('#A')
      type('t')
    },
    { A: 'Next', heard: 'D Enter' },
  ],
  'what is typed on stands below what is written there, unless it goes on with that': [
    async () => {
      // `typed` has no blank in front and goes on a new line below `more`; ` on` begins with one
      // and is put right behind it.
      for (const text of ['typed', ' on']) {
        add(DIALOG)
        focus('#D')
        type('Name\n')
        find('#D').toggleAttribute('disabled')
        focus('[role="dialog"]')
        type(text)
        tell('Unmount')
        remove('[role="dialog"]')
        focus('#a')
        find('#A').value ||= 'more'
        focus('#A')
        await wait()
      }
    },
    { A: 'more\ntyped on', heard: 'D Enter, D Enter' },
  ],
  'so is what is typed after a press on its button, which may give the keyboard to the dialog': [
    async () => {
      add(
        DIALOG.replace('<button', '<footer data-slot="footer"><button').replace(
          '/button>',
          '/button></footer>',
        ),
      )
      click('#ok')
      // The spinner shows that the dialog is at work. The button hears none of the letters, and
      // all four wait nine seconds for `#A`.
      find('#ok').innerHTML = '<i class="animate-spin"></i>'
      type('Ne')
      focus('[role="dialog"]')
      type('xt')
      await wait(9000)
      tell('Unmount')
      remove('[role="dialog"]')
      focus('#A')
      await wait()
    },
    { A: 'Next' },
  ],
  'so is what is typed as it asks once more before it does so': [
    async () => {
      const question = '<div role="alertdialog" tabindex="-1"><button id="no"></button></div>'
      add(`${DIALOG}<footer data-slot="footer"><i class="animate-spin"></i></footer>`)
      find('[role="dialog"]').append(find('footer'))
      add(question)
      find('#A').blur()
      // Two layers are open, so the event has to name the one on top; by default it goes to the
      // dialog below.
      tell('Mount', '[role="alertdialog"]')
      focus('#no')
      type('Next')
      tell('Unmount', '[role="alertdialog"]')
      remove('[role="alertdialog"]')
      await wait(9000)
      tell('Unmount')
      remove('[role="dialog"]')
      focus('#A')
      await wait()
    },
    { A: 'Next' },
  ],
  'who presses what lies behind it while it does its work writes there': [
    async () => {
      add(DIALOG.replace('</div>', '<footer data-slot="footer"><i class="animate-spin"></i></footer></div>'))
      focus('#ok')
      // The case doesn't give `#B` the keyboard itself: the press on its pane decides where the
      // words go.
      turnFromQuestion(find('[role="dialog"]'), find('#b'))
      type('Next')
      await wait(3000)
      tell('Unmount')
      remove('[role="dialog"]')
      await wait()
    },
    { B: 'Next' },
  ],
  'so can two messages that somebody types there long after it came': [
    async () => {
      type('We')
      await wait(3000)
      add(QUESTION)
      tell('Mount')
      focus('#ok')
      await wait(3000)
      // The button hears the letters but neither the blanks nor the Enters. In the copied text the
      // line break is a blank, and `#A` keeps its `We`.
      type('a b\nc d\n')
      click('#ok')
      tell('Unmount')
      remove('[role="dialog"]')
      await wait()
    },
    { A: 'We', copy: 'a b c d', heard: 'ok a, ok b, ok c, ok d' },
  ],
  'what is typed at a question by somebody who believes to be elsewhere can be copied': [
    async () => {
      focus('#beside')
      // With this class, unlike in the case before, the button hears nothing of what is typed.
      add(QUESTION.replace('<div', '<div class="velmora-popup-overlay"'))
      tell('Mount')
      focus('#ok')
      await wait(3000)
      type('Say hello')
      tell('Unmount')
      remove('[role="dialog"]')
      focus('#beside')
      await wait(6000)
    },
    { copy: 'Say hello' },
  ],
  'what follows it right then stays behind it, also where a letter leads to the field': [
    async () => {
      add(DIALOG)
      focus('#D')
      type('Name\nNe')
      tell('Unmount')
      remove('[role="dialog"]')
      focus('#a')
      // Any key here leads to the field, so the `x` arrives in `#A` by itself, and `Ne` has to be
      // there before it.
      find('#a').addEventListener('keydown', () => focus('#A'))
      type('xt')
      focus('#A')
      await wait()
    },
    { A: 'Next', heard: 'D Enter' },
  ],
  'a key that opens something does so once the dialog has gone, and has what was typed for that': [
    async () => {
      add(DIALOG)
      focus('#D')
      type('Name\n')
      find('#D').toggleAttribute('disabled')
      focus('[role="dialog"]')
      type('Next')
      // It keeps its place among the letters: `Next` goes to `#A`, then the key is played there
      // and leads to `#B`, then `fix` follows.
      press('k', true)
      type('fi')
      await wait(3000)
      type('x')
      tell('Unmount')
      remove('[role="dialog"]')
      focus('#A')
      find('#A').addEventListener('keydown', event => event.ctrlKey && focus('#B'), { once: true })
      await wait()
    },
    { A: 'Next', B: 'fix', heard: 'D Enter' },
  ],
  'who names one row after the other has the keys between the names once the first dialog has gone': [
    async () => {
      add(DIALOG.replace('</div>', '<footer data-slot="footer"><i class="animate-spin"></i></footer></div>'))
      focus('#D')
      type('Name\n')
      press('ArrowDown')
      press('F2')
      type('Next')
      tell('Unmount')
      remove('[role="dialog"]')
      focus('#list')
      // The list hears both keys after the dialog has gone. F2 leads to the next name, here `#A`,
      // where the `Next` that waited is written.
      find('#list').addEventListener('keydown', ({ key }) => {
        heard.push(key)
        if (key === 'F2') focus('#A')
      })
      await wait()
    },
    { A: 'Next', heard: 'D Enter, ArrowDown, F2' },
  ],
  'a key to another tab that met a question leads there once that is answered, with what was typed behind it':
    [
      async () => {
        add(QUESTION)
        tell('Mount')
        focus('#ok')
        press('2', true)
        type('fix it')
        // The pause sets the Enter apart from `fix it`, so that it answers the question and isn't
        // taken for a part of the sentence.
        await wait(3000)
        press('Enter')
        tell('Unmount')
        remove('[role="dialog"]')
        focus('#A')
        find('#A').addEventListener('keydown', event => event.ctrlKey && focus('#B'), { once: true })
        await wait()
      },
      { B: 'fix it', heard: 'ok Enter' },
    ],
  'a letter that leads to the field itself stands behind those that waited for it': [
    async () => {
      add(DIALOG)
      focus('#D')
      type('Name\ned')
      tell('Unmount')
      remove('[role="dialog"]')
      focus('#answer')
      find('#answer').addEventListener('keydown', () => focus('#A'), { once: true })
      // `ed` waits while a button has the keyboard. The `i` leads to `#A`, and `it` has to stand
      // behind what waited.
      await wait(700)
      type('it')
      await wait()
    },
    { A: 'edit', heard: 'D Enter' },
  ],
  'what is typed after a press on a tab that met a question is for what the tab leads to': [
    async () => {
      add('<div data-workspace-tab-id="b"></div>')
      // The field has the keyboard 100 ms after the click, so the words have to wait for it once
      // more.
      find('[data-workspace-tab-id]').onclick = () => setTimeout(() => focus('#B'), 100)
      add(QUESTION)
      tell('Mount')
      turnFromQuestion(find('[role="dialog"]'), find('[data-workspace-tab-id]'))
      type('fix')
      await wait(5000)
      // The keyboard goes back to where it was unless a listener prevented the event.
      if (tell('Unmount')) focus('#A')
      remove('[role="dialog"]')
      await wait()
    },
    { B: 'fix' },
  ],
  'who pressed a tab and then something behind it, both under a question, may have meant another agent there':
    [
      async () => {
        add('<div data-workspace-tab-id="b"></div>')
        find('[data-workspace-tab-id]').onclick = () => setTimeout(() => focus('#B'), 100)
        add(QUESTION)
        tell('Mount')
        turnFromQuestion(find('[role="dialog"]'), find('[data-workspace-tab-id]'))
        // With this second press it isn't sure any more that the tab's field was meant: `fix` is
        // offered to be copied and isn't written in `#B`.
        turnFromQuestion(find('[role="dialog"]'), find('#elsewhere'))
        type('fix')
        tell('Unmount')
        remove('[role="dialog"]')
        await wait()
      },
      { copy: 'fix' },
    ],
  'what the answer leads to comes to the front, and what was typed before it stays with the tab that was pressed then':
    [
      async () => {
        add('<div data-workspace-tab-id="b"></div>')
        find('[data-workspace-tab-id]').onclick = () => {
          ask('b')
          setTimeout(() => focus('#B'), 100)
        }
        add(QUESTION)
        tell('Mount')
        turnFromQuestion(find('[role="dialog"]'), find('[data-workspace-tab-id]'))
        type('fix')
        tell('Unmount')
        remove('[role="dialog"]')
        // It may be there before the tab has its field.
        ask('a')
        focus('#A')
        await wait()
        // A marker, not a key: it is noted if `isWriting` says no once the words have been
        // delivered.
        if (!isWriting()) heard.push('opens')
      },
      { B: 'fix', heard: 'opens' },
    ],
  'after a press on a button that met a question words are for no field beside it, and can be copied': [
    async () => {
      add(QUESTION)
      tell('Mount')
      turnFromQuestion(find('[role="dialog"]'), find('#elsewhere'))
      type('merge it')
      await wait(5000)
      tell('Unmount')
      remove('[role="dialog"]')
      await wait(5000)
      focus('#B')
      type('!')
    },
    { B: '!', copy: 'merge it' },
  ],
  'letters that still wait for a field stand before those that lead to it': [
    () => {
      click('#beside')
      focus('#a')
      type('ed')
      focus('#beside')
      type('it')
    },
    { A: 'edit' },
  ],
  'a name that is refused has nothing of it, and what was typed on still goes below': [
    async () => {
      add(DIALOG)
      focus('#D')
      type('Name\n')
      focus('[role="dialog"]')
      type('Ne')
      // The refused name gives the keyboard back to `#D`. `xt` comes right after `Ne` and goes
      // below with it; the `2`, four seconds later, doesn't.
      focus('#D')
      type('xt\n')
      await wait(4000)
      type('2\n')
      await wait(4000)
      tell('Unmount')
      remove('[role="dialog"]')
      focus('#A')
      await wait()
    },
    { A: 'Next', heard: 'D Enter, D Enter' },
  ],
  'what stands in the way of a dialog is corrected there': [
    async () => {
      add(DIALOG)
      focus('#D')
      type('Name\n-2')
      // Emptied as by somebody who corrects the name. Neither `-2` nor `Other` may turn up in
      // `#A`.
      find('#D').value = ''
      type('Other\n')
      tell('Unmount')
      remove('[role="dialog"]')
      focus('#A')
      await wait()
    },
    { heard: 'D Enter, D Enter' },
  ],
  ...Object.fromEntries(
    ['form', 'div role="dialog"'].map(tag => [
      `what is typed while a <${tag}> is being sent stands in the field that takes its place`,
      [
        async () => {
          // With `div role="dialog"` the closing tag has the attribute too, and the HTML parser
          // drops it there.
          find('#B').outerHTML = `<${tag} id="sent" tabindex="-1"></${tag}><textarea id="B"></textarea>`
          focus('#sent')
          type('o')
          await wait(500)
          ask('b')
          focus('#b')
          type('n')
          focus('#B')
          await wait()
        },
        { B: 'on' },
      ],
    ]),
  ),
  // An agent asks.
  'a number begins a sentence where nobody came to answer, and by itself it is an answer': [
    async () => {
      add(REQUEST)
      // Records each key that reaches the request. The first Ctrl+ArrowLeft isn't among them, as
      // `#A` has the keyboard then.
      find('#asks').addEventListener('keydown', ({ key }) => heard.push(key))
      // It leads to a pane, which happens to ask.
      press('ArrowLeft', true)
      focus('#asks')
      // None of it is recorded: the digits are held back, and with the word behind them they go to
      // the prompt.
      type('10 per')
      focus('#asks')
      type('2')
      // Nothing follows the `2` in this time, so it is given as an answer.
      await wait(500)
      press('Escape')
      type('1')
      press('ArrowLeft', true)
      type('3and')
    },
    { P: '10 per', heard: '2, Escape, 1, ArrowLeft, 3, a, n, d' },
  ],
  'where somebody was only told of a request, a number by itself is nothing, and begins what is written on': [
    async () => {
      // The `1` runs straight into a word and is dropped, which leaves `go `. The `2` is followed
      // by a blank and stays.
      for (const text of ['1go ', '2 in']) {
        dropNextAnswer()
        type(text)
        await wait(500)
      }
    },
    { A: 'go 2 in' },
  ],
  'an answer that is a moment ahead of its request is given once that is there, unless it begins a sentence':
    [
      async () => {
        add(REQUEST)
        const request = find('#asks')
        // Taken out and put back later as the same element, so its listener stays with it.
        request.remove()
        request.addEventListener('keydown', ({ key }) => heard.push(`asks ${key}`))
        for (const text of ['1', '2 more']) {
          focus('#P')
          dropNextAnswer(focusComingRequest())
          type(text)
          // The `1` waits these 400 ms and is played to the request as that comes, while `2 more`
          // is a sentence and stands in the prompt.
          await wait(400)
          find('[data-ai-thread-surface]').prepend(request)
          await wait(700)
          request.remove()
        }
      },
      { P: '2 more', heard: 'asks 1' },
    ],
  // Its field goes.
  'the rest of a sentence whose field has gone reaches no other field, and all of it can be copied': [
    async () => {
      type('Say he')
      remove('#a')
      focus('#B')
      // `#A` was noted with `Say he` as it lost the keyboard. `goesOn` finds no field that has
      // taken its place, so these letters are added to `rest` and not to `#B`.
      type('llo')
      await wait(1000)
      type('Next')
    },
    { B: 'Next', copy: 'Say hello' },
  ],
  'a field that is drawn anew has the whole sentence, and nothing is said': [
    async () => {
      type('Say he')
      remove('#A')
      type('ll')
      find('#a').innerHTML = '<textarea id="A">Say he</textarea>'
      focus('#A')
      // At this key `goesOn` finds the new field in the same pane. `ll` is inserted first, and the
      // `o` itself is written as usual.
      type('o')
      await wait(1000)
    },
    { A: 'Say hello' },
  ],
  'who writes on after a text was saved in its place presses no button with the blanks': [
    async () => {
      find('#a').insertAdjacentHTML('beforeend', '<input id="title" /><button id="edit"></button>')
      for (const text of [' and the moon', ' ']) {
        focus('#title')
        type('The sun\n')
        remove('#title')
        focus('#edit')
        // By then the saved field is forgotten, and the blank presses the button. Without the
        // pause ` and the moon` is kept from its first blank on.
        if (text === ' ') await wait(700)
        type(text)
        await wait(1000)
        find('#a').insertAdjacentHTML('beforeend', '<input id="title" />')
      }
    },
    { copy: 'and the moon', heard: 'title Enter, title Enter, edit  ' },
  ],
  'who has sent what they wrote goes on in what comes': [
    () => {
      // Enter was the last key, so no sentence is cut off: `Next` is written in `#B`, and no copy
      // is offered.
      type('Say hello\n')
      remove('#a')
      focus('#B')
      type('Next')
    },
    { B: 'Next', heard: 'A Enter' },
  ],
}

test.each(Object.entries(cases))('%s', async (_, [act, seen]) => {
  await act()
  // Fields that have left the page aren't asked, so the text of a closed dialog shows up in no
  // result.
  const fields = [...document.querySelectorAll<Field>('input, textarea')].map(({ id, value }) => [id, value])
  const found = {
    ...Object.fromEntries(fields),
    heard: heard.join(', '),
    copy: toasts.add.mock.lastCall?.[0].description,
  }
  // Empty results are dropped on one side only, so whatever a case doesn't name must be empty.
  expect(Object.fromEntries(Object.entries(found).filter(([, text]) => text))).toEqual(seen)
})

// The password is shown as fewer dots than the 17 characters of `Tell from #secret`, and it isn't
// stored.
test.each([
  ['#A', 'Tell from #A', true],
  ['#secret', '••••••••••••', false],
])('what is typed on from %s is shown and stored only as it was there', async (field, shown, isStored) => {
  add('<input id="secret" type="password">')
  click(field)
  type('Tell')
  remove(field)
  type(` from ${field}`)
  await wait(2000)
  expect(toasts.add.mock.lastCall?.[0].description).toBe(shown)
  // `keptTexts` isn't emptied between tests, so the field's name at the end tells which text is
  // meant.
  expect(state.keptTexts.some(text => text.endsWith(`from ${field}`))).toBe(isStored)
})

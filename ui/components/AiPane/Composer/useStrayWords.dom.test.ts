/*
 * Checks, with a real editor and a controlled clock, when a key may send words that were written
 * right after answering the agent. `answerInPassing` plays the run-up in a fixed order: focus a
 * field, note the way back, focus the request, answer, let time pass, focus the editor. The tests
 * then write, press keys and go back on that one editor and clock, so each step depends on those
 * before it.
 */
import { Editor } from '@tiptap/core'
import Document from '@tiptap/extension-document'
import Paragraph from '@tiptap/extension-paragraph'
import Text from '@tiptap/extension-text'
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { noteAnswer } from '@/commands/shortcuts/answer-too-soon.ts'
import { areWordsStray } from '@/commands/shortcuts/stray-words.ts'
import { noteWayBack, takeWayBack } from '@/commands/shortcuts/way-to-request.ts'
import { plainTextDocument } from '@/model/ai/prompt/prompt-document.ts'
import { applyComposerContent, composerText } from './composer-document.ts'
import { useStrayWords } from './useStrayWords.ts'

vi.mock('@/platform/toast-queue.ts', () => ({ useToastQueue: () => ({ remove: () => {} }) }))

/** Somebody was called away from a field and has answered the agent, above whose prompt a draft stands. */
function answerInPassing({
  draft = '',
  from = 'textarea',
  passedMs = 500,
  isHidden = false,
  mayBeNoAnswer = false,
} = {}) {
  document.body.innerHTML = `<div data-pane-id="p"><${from} tabindex="0"></${from}></div>
    <div data-ai-thread-surface="pane"><b data-shortcut-scope="aiPendingInput" tabindex="0"></b><p></p></div>`
  const [origin, request] = [document.querySelector<HTMLElement>(from)!, document.querySelector('b')!]
  const store = {
    state: { tabs: [{ id: 't', root: { kind: 'terminal', id: 'p' } }], glances: [], paneOverlays: [] },
    focusPane: () => {},
  } as never
  const editor = new Editor({
    element: document.querySelector('p')!,
    extensions: [Document, Paragraph, Text],
    content: plainTextDocument(draft),
  })
  // The watcher and the dispose hook in `useStrayWords` need a scope, as there is no component.
  // Stopping it ends words that are still stray, a state kept outside the editor that would
  // otherwise reach the next test.
  const scope = effectScope()
  const words = scope.run(() =>
    useStrayWords({
      editor: () => editor,
      syncComposerDraft: () => {},
      mayBeNoAnswer: () => mayBeNoAnswer,
      // A confirmed key calls this and settles the doubt. A key that waits doesn't, so the doubt
      // stays.
      notice: () => void (mayBeNoAnswer = false),
    }),
  )!
  onTestFinished(() => {
    scope.stop()
    editor.destroy()
    vi.restoreAllMocks()
  })
  const inserted = vi.fn<(command: string, shown: boolean, text: string) => boolean>()
  document.execCommand = inserted as never
  origin.focus()
  noteWayBack(store, { tabId: 't', paneId: 'p' })
  request.focus()
  // From here on time moves only through `now`. `edit` reads it from `performance.now` and
  // `holdsBack` from the event's stamp, so both measure on the same clock.
  let now = performance.now()
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  noteAnswer()
  now += passedMs
  origin.checkVisibility = () => !isHidden
  editor.view.dom.focus()
  return {
    editor,
    words,
    answerAgain: noteAnswer,
    // The last position inside the closing paragraph: with `git add .` the content size is 11, so
    // text goes in at 10.
    write: (text: string) => editor.commands.insertContentAt(editor.state.doc.content.size - 1, text),
    /** Whether the key sends. */
    press: (afterMs: number, { waits = false, ...init }: KeyboardEventInit & { waits?: boolean } = {}) => {
      const event = new KeyboardEvent('keydown', { key: 'Enter', ...init })
      // `timeStamp` is read-only on events, so an own property covers it. The delays of successive
      // keys add up.
      Object.defineProperty(event, 'timeStamp', { value: (now += afterMs) })
      return !words.holdsBack(event, waits)
    },
    read: () => composerText(editor),
    goBack: (afterMs: number) => {
      now += afterMs
      takeWayBack(store)
      return inserted.mock.calls.map(([, , text]) => text)
    },
  }
}

test('what is written on after an answer in passing is sent only by who has seen that the first key did not', () => {
  const { answerAgain, press, read, words, write } = answerInPassing()
  write('git add .')
  expect([words.isStray.value, press(50), words.isHeldBack.value]).toEqual([true, false, true])
  // Who writes on hasn't looked, nor has who writes an empty line.
  write('git commit')
  // Writing on cleared the held state, so the first key is held anew. Each held key restarts the
  // wait: the second comes too soon after 100 ms, the third is a repeat, which can't confirm, and
  // the fourth sends.
  expect([press(900), press(100), press(900, { repeat: true }), press(900)]).toEqual([
    false,
    false,
    false,
    true,
  ])
  // The line break comes from `edit`, which splits the paragraph at position 10, where Enter was
  // held.
  expect([read(), words.isStray.value]).toEqual(['git add .\ngit commit', false])
  // From then on they talk with that agent, whatever it asks.
  answerAgain()
  write('and push')
  expect(press(50)).toBe(true)
})

test.each([
  ['who has looked for a while', { passedMs: 3500 }],
  ['who came from no field', { from: 'button' }],
  ['who went to another tab for it', { isHidden: true }],
])('one key sends the words of %s', (_, how) => {
  const { press, write } = answerInPassing(how)
  write('thanks')
  expect(press(50)).toBe(true)
})

test('words refuse what was asked while the person was elsewhere only once the first key has said so; they may wait behind it at once', () => {
  const { press, read, write } = answerInPassing({ passedMs: 3500, mayBeNoAnswer: true })
  write('great, and then the tests')
  expect([press(50), read(), press(900, { ctrlKey: true, waits: true })]).toEqual([
    false,
    'great, and then the tests',
    true,
  ])
  // The waiting key cleared the held state but not the doubt, so the first key here is held again.
  // The second confirms and calls `notice`, after which 50 ms are enough.
  expect([press(50), press(900), press(50)]).toEqual([false, true, true])
})

test('what comes from elsewhere after the first key is sent, too', () => {
  const { editor, press, read, write } = answerInPassing({ passedMs: 3500, mayBeNoAnswer: true })
  write('look at this')
  expect(press(50)).toBe(false)
  applyComposerContent(editor, plainTextDocument('look at this\ntill.ts:12'))
  // Held despite the 900 ms, because the document differs from the one held before. Now the new
  // text is what the next key confirms.
  press(900)
  expect([press(900), read()]).toEqual([true, 'look at this\ntill.ts:12'])
})

test('what took the place of those words is not cut in two by who writes on', () => {
  const { editor, press, read, write } = answerInPassing({ passedMs: 3500, mayBeNoAnswer: true })
  write('go on')
  press(50)
  applyComposerContent(editor, plainTextDocument('Paint the door'))
  // Enter was held at position 6, behind `go on`. A split there would now cut off `Paint`, but the
  // document before this edit isn't the held one.
  write(' green')
  expect(read()).toBe('Paint the door green')
})

test('the way back takes along what was written since, and leaves the draft before it', () => {
  const { goBack, press, read, write } = answerInPassing({ draft: 'half a ' })
  write('git status')
  press(50)
  // Who presses it so soon believes that they were sent, and looks for what the agent asks.
  expect([goBack(500), areWordsStray()]).toEqual([[], true])
  // At 2500 ms after the held key, `take` cuts the earlier text `half a ` off the front, hands
  // over the rest and restores the draft.
  expect([goBack(2000), read(), areWordsStray()]).toEqual([['git status'], 'half a ', false])
})

/*
 * Runs useComposerDraftSync on real editors against a store backed by FakeBackend, and checks what
 * ends up in the editor, the store and the backend calls. comes plays the other side by putting a
 * session view with a given draft into the store, while openPrompt starts one prompt in an effect
 * scope of its own. Every prompt uses the same session key, so two of them in one test share a
 * draft through the store. Each test gets a new backend and store, and openPrompt registers what
 * must be torn down afterwards.
 */
import { createAiSession } from '@shared/ai/create-session.ts'
import { createSessionView } from '@shared/ai/create-view.ts'
import type { ComposerDraft } from '@shared/ai/session-records.ts'
import { Editor } from '@tiptap/core'
import Document from '@tiptap/extension-document'
import Paragraph from '@tiptap/extension-paragraph'
import Text from '@tiptap/extension-text'
import { UndoRedo } from '@tiptap/extensions'
import { effectScope, nextTick } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { FakeBackend } from '@/store/app/fake-adapter.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { composerText } from './composer-document.ts'

const KEY = 'ai:t1'
let backend: FakeBackend
let store: Velmora
/**
 * Teardown callbacks of the prompts opened in the current test. splice(0) empties the list as it
 * runs them, so nothing is carried into the next test.
 */
const ends: (() => void)[] = []
beforeEach(async () => {
  backend = new FakeBackend()
  backend.answers.update_ai_session_composer = () => null
  store = await backend.openPage()
})
afterEach(() => ends.splice(0).forEach(end => end()))

/**
 * Delivers a session view whose saved draft is plain text, as document is null. Tests that deliver
 * a second view pass a higher revision.
 */
function comes(text: string, revision = 1): void {
  const composer: ComposerDraft = { text, attachments: [], document: null }
  const view = createSessionView(createAiSession('scripted', '/code/shop', 'New thread', 't1'))
  store.handleAiSessionViewChanged({ threadId: 't1', view: { ...view, revision, composer } })
}
/**
 * The answers parameter doubles as the prompt's state: onKept overwrites it, so the returned
 * answers() shows what a restored draft brought along.
 */
async function openPrompt(answers?: string) {
  const { useComposerDraftSync } = await import('./useComposerDraftSync.ts')
  const editor = new Editor({ extensions: [Document, Paragraph, Text, UndoRedo] })
  const scope = effectScope()
  // The composable registers watchers and onScopeDispose callbacks. Without a component, this
  // scope owns them, and stopping it acts like unmounting the prompt.
  const sync = scope.run(() =>
    useComposerDraftSync({
      sessionKey: () => KEY,
      cwd: () => '/code/shop',
      session: () => store.state.aiSessions[KEY],
      editor: () => editor,
      onEdited: () => {},
      answers: () => answers,
      onKept: kept => (answers = kept),
    }),
  )!
  // The scope is stopped before the editor is destroyed, so the listeners are removed and the last
  // draft is saved while the editor still exists. For a prompt that was already closed, the second
  // stop does nothing.
  ends.push(
    () => scope.stop(),
    () => editor.destroy(),
  )
  // Types at the end of the last paragraph, wherever the cursor is. With 'first' the content size
  // is 7, and position 6 is right behind the 't'; position 7 would be outside the paragraph.
  const type = (text: string) => editor.commands.insertContentAt(editor.state.doc.content.size - 1, text)
  const close = () => scope.stop()
  return { ...sync, editor, type, close, text: () => composerText(editor), answers: () => answers }
}

test('a thread that is open in two places has the same draft in both', async () => {
  comes('first')
  const [one, other] = [await openPrompt(), await openPrompt()]
  await Promise.all([one.whenRestored, other.whenRestored])
  expect([one.text(), other.text()]).toEqual(['first', 'first'])
  one.type(' and second')
  // Closing saves at once instead of waiting for the 250 ms debounce, so a single tick is enough
  // for the other prompt to take over the text.
  one.close()
  await nextTick()
  expect(other.text()).toBe('first and second')
  other.type(' and third')
  // A late update of the session still contains the older draft. It must not replace the newer text.
  comes('first and second', 2)
  // The view repeats the text that both sides last agreed on. That leaves nothing to merge, and '
  // and third' stays until its own delayed save.
  await nextTick()
  expect(other.text()).toBe('first and second and third')
  await expect.poll(() => store.state.aiSessions[KEY]!.composer!.text).toBe('first and second and third')
})

test('a restored draft still answers the same request', async () => {
  comes('')
  // onKept isn't called for a blank saved draft, so this prompt keeps the 'request' it was opened
  // with and saves it together with the text.
  const one = await openPrompt('request')
  one.type('no, ')
  one.close()
  // Opened without answers, so 'request' can only come from the saved draft.
  const other = await openPrompt()
  await other.whenRestored
  expect([other.text(), other.answers()]).toEqual(['no, ', 'request'])
})

test('a draft change from another device is merged with the text being typed', async () => {
  comes('say ')
  const { editor, text, whenRestored } = await openPrompt()
  await whenRestored
  editor.commands.insertContent('alpha')
  // Both sides started from 'say '. Here it became 'say alpha', which is not saved yet, and the
  // other device made it 'say one', so the merge has to keep both additions.
  comes('say one', 2)
  await nextTick()
  // Inserted at the cursor, which must still be behind 'alpha' and in front of the merged 'one'.
  editor.commands.insertContent(' beta')
  expect(text()).toBe('say alpha betaone')
  await expect.poll(() => store.state.aiSessions[KEY]!.composer!.text).toBe('say alpha betaone')
})

test('typing continues behind text that arrives late from another device', async () => {
  comes('edit src/ca')
  const { editor, text, whenRestored } = await openPrompt()
  await whenRestored
  // Nothing was typed in this prompt, so the cursor has to end up behind the incoming 'rt.ts'. In
  // the test above it stays in front of the incoming text.
  comes('edit src/cart.ts', 2)
  await nextTick()
  editor.commands.insertContent(' one')
  expect(text()).toBe('edit src/cart.ts one')
})

test.each([true, false])(
  'a space typed before the draft is restored is appended to it: known %s',
  async isKnown => {
    const arrive = backend.hold('ensure_ai_session_view')
    // Puts the session into the store before its view is loaded. Otherwise session() is undefined
    // while the space is typed, and the save has to wait until the session exists.
    if (isKnown) store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
    const prompt = await openPrompt()
    prompt.type(' ')
    comes('say what')
    await prompt.whenRestored
    prompt.type('is')
    expect(prompt.text()).toBe('say what is')
    arrive()
  },
)

test.each([
  { when: 'before its thread is known', isKnown: false, kept: '', both: 'new words' },
  { when: 'before its thread is known', isKnown: false, kept: 'say re', both: 'say renew words' },
  { when: 'while its thread is loading', isKnown: true, kept: 'say re', both: 'say renew words' },
])('text typed $when is appended to the saved draft: "$kept"', async ({ isKnown, kept, both }) => {
  const arrive = backend.hold('ensure_ai_session_view')
  if (isKnown) store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  const prompt = await openPrompt()
  prompt.type('new')
  // Lets the watchers react to the first piece before the second is typed. Both must survive
  // behind the saved draft, with no separator: 'say re' and 'new words' give 'say renew words'.
  await nextTick()
  prompt.type(' words')
  comes(kept)
  await prompt.whenRestored
  expect(prompt.text()).toBe(both)
  // The joined text must be in the store as well, not just in the editor, or another prompt of the
  // thread would miss the typed words.
  expect(store.state.aiSessions[KEY]!.composer!.text).toBe(both)
  arrive()
})

test('continuous typing is saved at least once a second', async () => {
  comes('')
  const prompt = await openPrompt()
  await prompt.whenRestored
  vi.useFakeTimers()
  // A letter every 100 ms keeps restarting the 250 ms debounce, so during the typing only the
  // limit of 1000 ms can trigger a save. After 3 seconds the last save must contain at least 20 of
  // the 30 letters.
  for (let letter = 0; letter < 30; letter++) {
    prompt.type('a')
    vi.advanceTimersByTime(100)
  }
  vi.useRealTimers()
  const [, saved] = backend.calls.findLast(([command]) => command === 'update_ai_session_composer')!
  expect((saved as ComposerDraft).text.length).toBeGreaterThanOrEqual(20)
})

test('the last letters of a sent prompt are saved before it is cleared', async () => {
  comes('')
  const prompt = await openPrompt()
  await prompt.whenRestored
  const { usePromptSubmission } = await import('./usePromptSubmission.ts')
  const { handleSteer } = usePromptSubmission({
    ...prompt,
    sessionKey: () => KEY,
    session: () => store.state.aiSessions[KEY],
    editor: () => prompt.editor,
    isDisabled: () => false,
    dock: () => null,
    isAnswer: () => false,
    findAnswer: () => undefined,
    resetHistory: () => {},
    takeUnread: async () => [],
    openGoalEditor: () => {},
    onSay: () => {},
    cwd: () => '/code/shop',
  })
  prompt.type('yes')
  void handleSteer()
  // handleSteer isn't awaited, so both saves must happen in its synchronous part: first 'yes',
  // which the debounce was still holding back, then the cleared draft.
  const kept = backend.calls.filter(([name]) => name === 'update_ai_session_composer')
  expect(kept).toMatchObject([
    [expect.anything(), { text: 'yes' }],
    [expect.anything(), { text: '' }],
  ])
})

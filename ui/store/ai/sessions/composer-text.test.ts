/*
 * Drives the store against a fake backend to check that text and attachments in a thread's
 * composer survive when saves fail, wait or compete with another device. The tests write with
 * `updateAiSessionComposer`, bring in views or patches as the backend would, and compare the
 * session with the payloads that were sent. The answer to a command can be replaced in the middle
 * of a test, which is how a backend goes away and comes back. Page, backend and thread are new for
 * each test, through the hooks in `fake-thread.ts`.
 */
import { expect, test, vi } from 'vitest'
import { backend, KEY, session, store, turn, viewOf } from './fake-thread.ts'

test('text written while the backend ends is saved by the next one, even if no pane shows the thread', async () => {
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  // `ensureAiSession` isn't awaited. The backend's view brings a `revision`, so its presence shows
  // that the view has been stored and that the text below belongs to a loaded thread.
  await expect.poll(() => 'revision' in session()).toBe(true)
  backend.answers.update_ai_session_composer = () => {
    throw new Error('The backend has ended.')
  }
  store.updateAiSessionComposer(KEY, { text: 'half a' })
  store.markBackendSessionsLost('Backend restarted; live process was lost.')
  // The save that throws is counted too. The 2 expected below is therefore a repeat after the
  // recovery, made without another call to `updateAiSessionComposer`.
  await expect.poll(() => backend.countCalls('update_ai_session_composer')).toBe(1)
  backend.answers.update_ai_session_composer = () => null
  await store.recoverBackendSessionsAfterRestart()
  await expect.poll(() => backend.countCalls('update_ai_session_composer')).toBe(2)
  expect(backend.calls.at(-1)![1]).toMatchObject({ threadId: 't1', text: 'half a' })
})

test('an attachment keeps its id and preview when the backend stores it', async () => {
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  await expect.poll(() => 'revision' in session()).toBe(true)
  const file = { kind: 'image', name: 'a.png', mimeType: 'image/png', size: 3, path: null } as const
  const added = { ...file, id: 'att-1', previewUrl: 'blob:a', dataBase64: 'AAAA' }
  backend.answers.update_ai_session_composer = () => null
  store.updateAiSessionComposer(KEY, { attachments: [added] })
  const patch = { threadId: 't1', viewEpoch: 0, baseRevision: 1, revision: 2 }
  // The stored version has a path in place of the bytes, and neither `id` nor `previewUrl`. The
  // page has to match it with its own attachment and carry both over, or the image loses its
  // preview.
  const kept = { text: '', document: null, attachments: [{ ...file, path: '/kept/a.png', dataBase64: null }] }
  backend.emit('ai-session-view:patch', {
    ...patch,
    ops: [{ kind: 'setFields', fields: { composer: kept } }],
  })
  const [shown] = session().pendingAttachments
  expect(shown).toMatchObject({ id: 'att-1', previewUrl: 'blob:a', path: '/kept/a.png' })
  const next = { ...patch, baseRevision: 2, revision: 3 }
  // This patch leads from revision 2 to 3 and only appends streamed text. `toBe` compares
  // identity, so building a new attachment object for each piece of text would fail here.
  backend.emit('ai-session-view:patch', { ...next, ops: [{ kind: 'appendStreaming', text: 'more' }] })
  expect(session().pendingAttachments[0]).toBe(shown)
})

test('newer text in the composer is not replaced by an earlier version from the backend', async () => {
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  await expect.poll(() => 'revision' in session()).toBe(true)
  backend.answers.update_ai_session_composer = () => null
  // Holds back the answer to the saves until `answer()` is called at the end, so the patch arrives
  // while they are still open.
  const answer = backend.hold('update_ai_session_composer')
  const file = { kind: 'image', name: 'a.png', mimeType: 'image/png', size: 3, path: null } as const
  const added = { ...file, id: 'att-1', previewUrl: 'blob:a', dataBase64: 'AAAA' }
  store.updateAiSessionComposer(KEY, { text: 'half a', document: null })
  store.updateAiSessionComposer(KEY, { text: 'half a thought', document: null, attachments: [added] })
  // The backend's state after the first of the two saves. Taking it over would cut `half a
  // thought` back to `half a` and remove the image that was added since.
  const composer = { text: 'half a', document: null, attachments: [] }
  const patch = { threadId: 't1', viewEpoch: 0, baseRevision: 1, revision: 2 }
  backend.emit('ai-session-view:patch', { ...patch, ops: [{ kind: 'setFields', fields: { composer } }] })
  expect(session()).toMatchObject({ composer: { text: 'half a thought' }, pendingAttachments: [added] })
  answer()
})

test("text that is saved often while the backend is slow isn't taken for another device's", async () => {
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  await expect.poll(() => 'revision' in session()).toBe(true)
  let stored = ''
  const refused: string[] = []
  // `over` lists the texts that a save may replace. If `draft 1` is stored when `draft 3` arrives,
  // `over` must include `draft 1`, or the stored text would look like another device's. A mismatch
  // is only recorded; the new text is stored all the same.
  backend.answers.update_ai_session_composer = payload => {
    const { over, text } = payload as { over: string[]; text: string }
    if (stored && ![...over, text].includes(stored)) refused.push(text)
    stored = text
    return null
  }
  // The loop never yields, so the page can't handle an answer before all 50 texts are written.
  // Later saves must therefore also list the earlier texts whose saves are still unanswered.
  for (let n = 1; n <= 50; n++) store.updateAiSessionComposer(KEY, { text: `draft ${n}`, document: null })
  await expect.poll(() => backend.countCalls('update_ai_session_composer')).toBe(50)
  expect([stored, refused]).toEqual(['draft 50', []])
})

test('text written while a thread is being loaded is added to its stored draft', async () => {
  const composer = { text: 'ha', document: null, attachments: [] }
  backend.answers.ensure_ai_session_view = () => viewOf({ composer })
  const arrive = backend.hold('ensure_ai_session_view')
  backend.answers.update_ai_session_composer = () => null
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  const file = { kind: 'file', name: 'a.txt', mimeType: 'text/plain', size: 3, path: '/a.txt' } as const
  const attachments = [{ ...file, id: 'att-1', previewUrl: null, dataBase64: null }]
  // Written before the stored draft is known. The draft `ha` and this text are joined without a
  // separator, which gives `half a th`.
  store.updateAiSessionComposer(KEY, { text: 'lf a th', document: null })
  store.updateAiSessionComposer(KEY, { attachments })
  arrive()
  await expect.poll(() => backend.countCalls('update_ai_session_composer')).toBe(1)
  expect(session()).toMatchObject({
    composer: { text: 'half a th' },
    pendingAttachments: attachments,
  })
})

// Each row has a name for the title and a way for the thread to come back: a recovery that the
// page asks for, or a view that arrives by itself.
test.each<[string, () => unknown]>([
  ['after a retry', () => store.retryAiSessionRecovery(KEY)],
  ['after an event', () => store.handleAiSessionViewChanged({ threadId: 't1', view: viewOf({}) })],
])('text written while the backend is away is saved by the next one %s', async (_, comeBack) => {
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  await expect.poll(() => 'revision' in session()).toBe(true)
  store.markBackendSessionsLost('The backend ended.')
  backend.answers.update_ai_session_composer = () => {
    throw new Error('No backend.')
  }
  store.updateAiSessionComposer(KEY, { text: 'half a thought', document: null })
  const kept: unknown[] = []
  // Records the payload and answers null. Matching against an array also checks its length, so the
  // text must be saved exactly once from here on.
  backend.answers.update_ai_session_composer = payload => (kept.push(payload), null)
  await comeBack()
  expect(kept).toMatchObject([{ threadId: 't1', text: 'half a thought' }])
  expect(session().composer).toMatchObject({ text: 'half a thought' })
})

test.each<[what: string, typed: string | null, text: string]>([
  ['nothing', null, 'from the desk'],
  ['something', 'from the phone', 'from the desk\nfrom the phone'],
])(
  'text from another device is kept if this one wrote %s while it was out of reach',
  async (_, typed, text) => {
    // The second view has revision 2 after 1, so it brings a change that was made while this
    // device was away.
    const viewWith = (words: string, revision: number) =>
      viewOf({ revision, composer: { text: words, document: null, attachments: [] } })
    store.handleAiSessionViewChanged({ threadId: 't1', view: viewWith('before', 1) })
    store.markBackendSessionsLost('The computer is out of reach.')
    backend.answers.update_ai_session_composer = () => {
      throw new Error('The computer is out of reach.')
    }
    if (typed) store.updateAiSessionComposer(KEY, { text: typed, document: null })
    // A timeout resumes after the promise callbacks that are already queued, which lets the failed
    // save settle before the answer is replaced.
    await new Promise(resolve => setTimeout(resolve))
    const kept: unknown[] = []
    backend.answers.update_ai_session_composer = payload => (kept.push(payload), null)
    store.handleAiSessionViewChanged({ threadId: 't1', view: viewWith('from the desk', 2) })
    // Nothing is awaited since the view came in, so merging and sending must both happen within
    // that call. If nothing was typed, the other device's text is taken as it is and no save is
    // sent.
    expect(session().composer).toMatchObject({ text })
    expect(kept).toMatchObject(typed ? [{ text }] : [])
  },
)

test('text written without a connection is saved once the phone is back', async () => {
  store.handleAiSessionViewChanged({ threadId: 't1', view: viewOf() })
  backend.answers.update_ai_session_composer = () => {
    throw new Error('The computer is out of reach.')
  }
  store.updateAiSessionComposer(KEY, { text: 'half a thought', document: null })
  await new Promise(resolve => setTimeout(resolve))
  const kept: unknown[] = []
  backend.answers.update_ai_session_composer = payload => (kept.push(payload), null)
  // Replaces the default answer, which has revision 20. This view has revision 1 like the one
  // already held, so the unsaved text must be sent even if the refresh brings nothing newer.
  backend.answers.get_ai_session_view = () => viewOf()
  await store.refreshAiSessionThread('t1')
  expect(kept).toMatchObject([{ text: 'half a thought' }])
})

test('a phone restores its unsaved text after a reload, unless that was sent', async () => {
  const { getActivePlatformAdapter } = await import('@/platform/backend-bridge.ts')
  Object.assign(getActivePlatformAdapter().app, { isRemoteControlClient: true })
  // The map is outside the store, so what is written to it outlives the deletion of the session,
  // which plays the part of a reload. The stub has only `getItem` and `setItem`.
  const stored = new Map<string, string>()
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  }
  vi.stubGlobal('localStorage', storage)
  const composer = { text: 'half', document: null, attachments: [] }
  store.handleAiSessionViewChanged({ threadId: 't1', view: viewOf({ composer }) })
  const write = async (text: string) => {
    store.updateAiSessionComposer(KEY, { text, document: null })
    await new Promise(resolve => setTimeout(resolve))
  }
  backend.answers.update_ai_session_composer = () => {
    throw new Error('The computer is out of reach.')
  }
  await write('half a thought')
  // Phones reload pages by themselves.
  delete store.state.aiSessions[KEY]
  // The save failed, so the backend's view still says `half`. The longer text can't come from
  // there.
  store.handleAiSessionViewChanged({ threadId: 't1', view: viewOf({ composer }) })
  expect(session().composer?.text).toBe('half a thought')
  // The prompt was sent just before the reload, and has arrived.
  await write('')
  delete store.state.aiSessions[KEY]
  // A user turn with the same words shows that the draft was sent. Restoring it would offer the
  // same prompt again.
  const turns = [turn('u', 'user', 'half a thought')]
  store.handleAiSessionViewChanged({ threadId: 't1', view: viewOf({ turns }) })
  expect(session().composer?.text).toBe('')
  store.handleAiSessionViewChanged({ threadId: 't1', view: viewOf({ revision: 2, composer }) })
  await write('half a thought')
  await write('')
  const kept: { text: string; over: string[] }[] = []
  backend.answers.update_ai_session_composer = payload => (kept.push(payload as never), null)
  for (const text of ['half a thought, next', 'next']) await write(text)
  // The first save that succeeds must list `half`, which the backend still has after the failed
  // ones. It then holds `half a thought, next`, so the second save must no longer claim to replace
  // `half`.
  expect(kept.map(({ over }) => over.includes('half'))).toEqual([true, false])
})

test('text that another device writes at the same time is merged once', async () => {
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  await expect.poll(() => 'revision' in session()).toBe(true)
  const stands = { text: 'from the desk', document: null, attachments: [] }
  const kept: unknown[] = []
  // A save that lacks the other device's words is refused: the answer is the composer that stands,
  // where null means accepted.
  backend.answers.update_ai_session_composer = payload =>
    (payload as { text: string }).text.includes(stands.text) ? (kept.push(payload), null) : stands
  // Neither text contains the desk's words, so each save made with them is refused. Merging anew
  // at each refusal could repeat `from the desk`; one merged text is expected.
  for (const text of ['from', 'from the phone']) store.updateAiSessionComposer(KEY, { text, document: null })
  await expect.poll(() => kept).toMatchObject([{ text: 'from the desk\nfrom the phone' }])
  expect(session().composer!.text).toBe('from the desk\nfrom the phone')
})

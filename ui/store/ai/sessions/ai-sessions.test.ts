/*
 * Runs the page's AI session store against a scripted backend and checks what a session holds
 * after loads, prompts, pushed events and lost requests. A test sets a command's reply in
 * `backend.answers`, delays it with `backend.hold` until the returned function is called, and
 * pushes events with `backend.emit`. It then reads the result from `session()` and from the calls
 * that the backend recorded. Revisions connect the steps: a view or patch counts only if it
 * follows on from what the session already has, so replies and events within a test carry rising
 * numbers. Replies must be set before the action that requests them.
 */
import type { AgentConfigOption } from '@shared/ai/agent-options.ts'
import { ASKS_FIRST } from '@shared/ai-modes.ts'
import type { PaneContext, PromptDisplaySegment } from '@shared/ai/prompt-records.ts'
import type { AiSessionView, AiTurn, PendingQuestion, QueuedPrompt } from '@shared/ai/session-records.ts'
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import { expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { LostRequest } from '@/platform/remote/lost-request.ts'
import { backend, KEY, sentPrompts, session, store, turn, viewOf } from './fake-thread.ts'

// Vitest moves this call above the imports, so the factory can't use anything imported at the top
// and loads `ref` itself. The list lives outside `useToastQueue`, so callers share the same
// toasts. As `remove` does nothing, a toast that was added stays in the list.
vi.mock('@/platform/toast-queue.ts', async () => {
  const { ref } = await import('vue')
  const toasts = ref<unknown[]>([])
  // A new array is assigned instead of pushing to the old one, so that even a watcher that isn't
  // deep notices the new toast.
  const add = (toast: unknown) => (toasts.value = [...toasts.value, toast])
  return { useToastQueue: () => ({ toasts, add, remove: () => {} }) }
})

test('a prompt is shown at once while its thread is being loaded, and sent once afterwards', async () => {
  // Until `arrive()` is called, the thread counts as being loaded. The prompt has to wait for that
  // reply, but its text must be visible already.
  const arrive = backend.hold('ensure_ai_session_view')
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  const sent = store.sendAiPrompt(KEY, 'hello')
  // Gives the store a chance to go on after its first await. A prompt that didn't wait for the
  // thread could show up in the next check.
  await Promise.resolve()
  expect(sentPrompts()).toEqual([])
  expect(session().optimisticSubmittedTurn).toMatchObject({ displayText: 'hello' })
  arrive()
  expect(await sent).toBe(true)
  expect(sentPrompts()).toMatchObject([{ prompt: 'hello' }])
  // `create_ai_session` is the way to start a session that has no view from the backend. Using it
  // here would begin a second conversation beside the thread that is being loaded.
  expect(backend.countCalls('create_ai_session')).toBe(0)
  expect(session()).toMatchObject({ status: 'submitted', optimisticSubmittedTurn: { displayText: 'hello' } })

  // The turn from the backend has the id that the page gave its optimistic turn. By this id the
  // store knows that the prompt has arrived and drops its own copy. Otherwise the prompt would be
  // shown twice.
  const user = { ...turn('u', 'user', 'hello'), id: session().optimisticSubmittedTurn!.userTurnId }
  backend.emit('ai-session-view:patch', {
    threadId: 't1',
    viewEpoch: 0,
    baseRevision: 2,
    revision: 3,
    ops: [
      { kind: 'upsertTurn', index: 0, turn: user },
      { kind: 'setFields', fields: { status: 'streaming' } },
    ],
  })
  expect(session()).toMatchObject({ status: 'streaming', optimisticSubmittedTurn: null, turns: [user] })
  // While a turn is streaming, a prompt sent without any policy goes out with `queue`.
  await store.sendAiPrompt(KEY, 'and then')
  expect(sentPrompts().at(-1)).toMatchObject({ prompt: 'and then', queuePolicy: 'queue' })
  // With `isForTurn`, the prompt is still queued, although the status no longer says that a turn
  // is running.
  session().status = 'error'
  await store.sendAiPrompt(KEY, 'and last', [], { isForTurn: true })
  expect(sentPrompts().at(-1)).toMatchObject({ prompt: 'and last', queuePolicy: 'queue' })
})

test("the error of a failed turn doesn't end the next one", async () => {
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  // A session has no `revision` until the backend's view has been merged into it. Waiting for the
  // field makes sure that the events below meet a loaded thread.
  await expect.poll(() => 'revision' in session()).toBe(true)
  const change = (revision: number, more: Partial<AiSessionView>) =>
    backend.emit('ai-session-view:changed', { threadId: 't1', view: viewOf({ revision, ...more }) })
  const failed = { status: 'error', error: 'Overloaded' } as const
  change(3, failed)
  // The reply is held back so that the next view arrives while the prompt is still on its way.
  const reply = backend.hold('send_ai_session_prompt')
  const sent = store.sendAiPrompt(KEY, 'try again')
  await expect.poll(() => session().status).toBe('submitted')
  // This change has nothing to do with the prompt.
  change(4, { ...failed, label: 'Prices' })
  // View 4 still reports the error of the earlier turn, because the backend hasn't got the new
  // prompt yet. The store must therefore take the new label from it, but neither the status nor
  // the error.
  expect(session()).toMatchObject({ status: 'submitted', error: null, label: 'Prices' })
  reply()
  await sent
  // From revision 5 on, the thread contains the submitted turn, so an error reported afterwards
  // belongs to that turn. Revision 6 has the same status and message as revision 3, yet it must be
  // shown this time. The message alone can't decide this; what counts is whether the prompt has
  // arrived.
  const turns = [{ ...turn('u', 'user', 'try again'), id: session().optimisticSubmittedTurn!.userTurnId }]
  change(5, { status: 'streaming', turns })
  change(6, { ...failed, turns })
  expect(session()).toMatchObject(failed)
})

test('a new thread recalls the prompts of its project, and any other its own', async () => {
  const items = turn('u', 'user', 'Fix the cart').items
  backend.answers.list_sent_ai_prompts = () => [{ id: 'u', role: 'user', streaming: false, items }]
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  await expect.poll(() => session().promptHistory).toEqual(['Fix the cart'])
  // This thread brings its own history with its view. The project's prompts must not replace it,
  // and needn't even be requested, so the count below stays at 1.
  backend.answers.ensure_ai_session_view = () => viewOf({ threadId: 't2', promptHistory: ['Rename it'] })
  store.ensureAiSession('ai:t2', 'scripted', '/code/shop', 'Thread', 't2')
  await expect.poll(() => store.state.aiSessions['ai:t2']!.promptHistory).toEqual(['Rename it'])
  expect(backend.countCalls('list_sent_ai_prompts')).toBe(1)
})

test('a proposed step that was dismissed elsewhere is not shown as accepted', async () => {
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  await expect.poll(() => 'revision' in session()).toBe(true)
  // The request itself succeeds, and only `delivery` tells that the prompt wasn't used. The store
  // has to take back the optimistic turn, or the step would look accepted.
  backend.answers.send_ai_session_prompt = () => ({ ...viewOf({ revision: 3 }), delivery: 'dropped' })
  await store.sendAiPrompt(KEY, 'Go on.', [], { nextStepId: 'step' })
  expect(session()).toMatchObject({ status: 'ready', optimisticSubmittedTurn: null })
})

test('prompts for a thread that is being loaded are sent in order', async () => {
  const arrive = backend.hold('ensure_ai_session_view')
  backend.answers.update_ai_session_settings = () => viewOf()
  // Holding this reply too opens a gap in the middle of loading. `ensureView` first applies the
  // view, which gives the session its revision, and then waits for the early settings. In between,
  // the thread looks loaded although the first prompt is still waiting.
  const settle = backend.hold('update_ai_session_settings')
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  // This resolves although the reply is held, because a change made during loading is only noted
  // and sent once the view is there.
  await store.applyAiSessionSettings(KEY, { mode: 'plan' })
  const first = store.sendAiPrompt(KEY, 'one')
  arrive()
  await expect.poll(() => 'revision' in session()).toBe(true)
  // The second prompt is sent in that gap. If the store only checked whether the session has a
  // view, this prompt would overtake the first one.
  const second = store.steerAiPrompt(KEY, 'two')
  // A timer runs after all promise callbacks that are already due. If "two" didn't wait for "one",
  // it would have been sent by now.
  await new Promise(resolve => setTimeout(resolve))
  settle()
  expect(await Promise.all([first, second])).toEqual([true, true])
  expect(sentPrompts()).toMatchObject([{ prompt: 'one' }, { prompt: 'two', queuePolicy: 'steer' }])
})

test('a patch that does not fit reloads the thread, and older views are ignored', async () => {
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  await expect.poll(() => 'revision' in session()).toBe(true)
  // The patch builds on revision 7, but the session is at 1, so the changes in between are
  // unknown. As `ops` is empty, the turn that appears below can only come from loading the thread
  // again.
  const gap = { threadId: 't1', viewEpoch: 0, baseRevision: 7, revision: 8, ops: [] }
  backend.emit('ai-session-view:patch', gap)
  await expect.poll(() => session().turns.length).toBe(1)
  // This view is older than the one just loaded. Applying it would remove the turn again.
  backend.emit('ai-session-view:changed', { threadId: 't1', view: viewOf({ revision: 5 }) })
  expect(session().turns).toHaveLength(1)
})

test('answers that are being typed survive new views', async () => {
  const question = {
    toolId: 'q',
    requestId: 'q',
    source: 'tool',
    message: null,
    questions: [{ id: 'name', question: 'Name?', type: 'text' }],
    answers: {},
  }
  const asking = { status: 'awaiting-input', pendingQuestions: [question] } as Partial<AiSessionView>
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  await expect.poll(() => 'revision' in session()).toBe(true)
  backend.emit('ai-session-view:changed', { threadId: 't1', view: viewOf({ revision: 3, ...asking }) })
  store.updatePendingQuestionAnswers(KEY, { name: 'Ada' })
  // Revision 4 still has empty answers, since the backend knew nothing of the typing when it made
  // this view. The newer revision must replace the rest of the session, but not the typed text.
  backend.emit('ai-session-view:changed', { threadId: 't1', view: viewOf({ revision: 4, ...asking }) })
  expect(session().pendingQuestions[0]!.answers).toEqual({ name: 'Ada' })
  await expect.poll(() => backend.countCalls('update_ai_pending_question_answers')).toBe(1)

  // Saving this change fails without a connection. Meanwhile another device fills in another field.
  const answer = backend.answers['update_ai_pending_question_answers']!
  // The status changes before the error is thrown, so the store finds the connection gone when it
  // handles the failure. It has to keep the change and save it later.
  backend.answers['update_ai_pending_question_answers'] = () => {
    store.state.backendHealth.status = 'restarting'
    throw new Error('The computer is out of reach.')
  }
  store.updatePendingQuestionAnswers(KEY, { name: 'Ada L.' })
  await expect.poll(() => backend.countCalls('update_ai_pending_question_answers')).toBe(2)
  // The working reply must be back before the status becomes `ready`, because that change alone
  // triggers the next attempt to save.
  backend.answers['update_ai_pending_question_answers'] = answer
  const told = { ...question, answers: { name: 'Ada', colour: 'red' } } as unknown as PendingQuestion
  // Both sides have changed since the last save: the page has "Ada L." for the name, while the
  // backend has the old "Ada" and a new colour. Merging goes field by field, so the name typed
  // here wins and the colour from the other device is added.
  backend.answers['get_ai_session_view'] = () => viewOf({ revision: 5, ...asking, pendingQuestions: [told] })
  store.state.backendHealth.status = 'ready'
  await expect.poll(() => backend.countCalls('update_ai_pending_question_answers')).toBe(3)
  expect(backend.calls.at(-1)![1]).toMatchObject({ answers: { name: 'Ada L.' } })
  expect(session().pendingQuestions[0]!.answers).toEqual({ name: 'Ada L.', colour: 'red' })

  // The backend is restarted. The question must stay open until the new backend sends it again.
  store.markBackendSessionsLost('Backend restarted; live process was lost.')
  expect(session().pendingQuestions[0]!.answers).toMatchObject({ name: 'Ada L.' })
})

test('an unfinished answer moves to the composer when its question disappears, a submitted one does not', async () => {
  const questions = [
    { id: 'colour', question: 'Which colour?', options: [{ label: 'red' }] },
    { id: 'name', question: 'Name?' },
  ]
  const question = { toolId: 'q', requestId: 'q', source: 'tool', message: null, questions, answers: {} }
  const tell = (revision: number, view: object) =>
    backend.emit('ai-session-view:changed', { threadId: 't1', view: viewOf({ revision, ...view }) })
  // Opens the question again with a higher revision and fills in both fields. The rounds below
  // differ only in whether the answer is submitted, and in what closes the question.
  const ask = (revision: number) => {
    tell(revision, { status: 'awaiting-input', pendingQuestions: [question] })
    store.updatePendingQuestionAnswers(KEY, { colour: 'red', name: 'Ada' })
  }
  const resolvedBy = (kind: string) => ({ lastPendingInputResolution: { resolvedBy: { kind } } })
  backend.answers.update_ai_session_composer = () => null
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  await expect.poll(() => 'revision' in session()).toBe(true)
  ask(3)
  backend.answers.respond_ai_pending_input = () => null
  // Not awaited yet, so that the view without the question arrives while the submission is still
  // running. The answer is known to be submitted, so it must not turn up in the composer as well.
  const sending = store.submitAskUserAnswer(KEY)
  tell(4, resolvedBy('user'))
  await sending
  expect(session().composer!.text).toBe('')
  ask(5)
  void store.submitAskUserAnswer(KEY)
  // "Ada" was submitted, and the user went on typing in the same field. When the question
  // disappears, the submitted part is cut off the front of "AdaThen test it", and only "Then test
  // it" moves to the composer.
  store.updatePendingQuestionAnswers(KEY, { colour: 'red', name: 'AdaThen test it' })
  tell(6, resolvedBy('user'))
  expect(session().composer!.text).toBe('Then test it')
  // Empties the composer, so that the text of this round can't be mistaken for that of the next.
  store.updateAiSessionComposer(KEY, { text: '', document: null })
  ask(7)
  // Nothing was submitted in this round, so the whole typed text "Ada" is rescued. The chosen
  // option "red" isn't typed text and is left out.
  tell(8, resolvedBy('turn'))
  expect(session().composer!.text).toBe('Ada')
})

test('a prompt in place of answers contains those already given, but no default values', async () => {
  const options = [{ label: 'Red', value: 'r' }]
  const questions = [
    { id: 'colour', question: 'Which colour?', type: 'single-select', options },
    { id: 'count', question: 'How many', type: 'integer', defaultValue: 3 },
    { id: 'size', question: 'Size', type: 'text' },
    { id: 'note', question: 'Anything else?', type: 'text' },
  ]
  // Each answer is a different case: `r` must appear as its label "Red", 3 equals the default
  // value and is omitted, "small" is taken as it is, and a note of only a space counts as empty.
  const answers = { colour: 'r', count: 3, size: 'small', note: ' ' }
  const question = { toolId: 'q', requestId: 'q', source: 'elicitation', message: null, questions, answers }
  const asking = { status: 'awaiting-input', pendingQuestions: [question] } as unknown as AiSessionView
  backend.answers.ensure_ai_session_view = () => viewOf({ ...asking, backendSessionId: 's1' })
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  await expect.poll(() => 'revision' in session()).toBe(true)
  expect(await store.redirectPendingInput(KEY, { text: 'Ask Ada.', attachments: [] })).toBe(true)
  // A title that ends in a question mark is followed directly by the answer, any other gets a
  // colon. An empty line separates the answers from the user's own text.
  const prompt = 'Which colour? Red\nSize: small\n\nAsk Ada.'
  // A single request refuses the question and sends the prompt, so closing the page can't split them.
  const inPlaceOf = [{ requestId: 'q' }]
  // `historyText` holds only what the user typed, so recalling the prompt later doesn't bring back
  // the answers put in front of it.
  expect(sentPrompts()).toMatchObject([{ prompt, displayText: prompt, historyText: 'Ask Ada.', inPlaceOf }])
})

test('feedback to a plan is sent as a prompt if it has contexts', async () => {
  const planning = { status: 'awaiting-input', pendingPlan: { toolId: 'p' } } as unknown as AiSessionView
  backend.answers.ensure_ai_session_view = () => viewOf({ ...planning, backendSessionId: 's1' })
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  await expect.poll(() => 'revision' in session()).toBe(true)
  // Contexts need a prompt to carry them, so the feedback replaces the plan instead of answering
  // it. The plan's `toolId` serves as the `requestId` of what is refused.
  const contexts = [{ id: 'lint', text: 'a is never used' }] as PaneContext[]
  expect(await store.redirectPendingInput(KEY, { text: 'Mind this', attachments: [], contexts })).toBe(true)
  expect(sentPrompts()).toMatchObject([{ prompt: 'Mind this', contexts, inPlaceOf: [{ requestId: 'p' }] }])
})

test('a failed prompt can be sent again, and losing the backend ends running turns', async () => {
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  await expect.poll(() => 'revision' in session()).toBe(true)
  backend.answers.send_ai_session_prompt = () => {
    throw new Error('The agent is not there.')
  }
  // A failure is reported by the result `false` and by the session's fields, not by an exception.
  // The optimistic turn has to go, as the thread would otherwise show a prompt that the agent
  // never got.
  expect(await store.sendAiPrompt(KEY, 'hello')).toBe(false)
  expect(session()).toMatchObject({
    status: 'error',
    error: 'The agent is not there.',
    errorRecovery: 'resend',
    optimisticSubmittedTurn: null,
  })
  backend.emit('ai-session-view:changed', {
    threadId: 't1',
    view: viewOf({
      revision: 9,
      status: 'streaming',
      turns: [{ ...turn('a', 'assistant', 'x'), streaming: true }],
    }),
  })
  store.markBackendSessionsLost('Backend restarted; live process was lost.')
  // Losing the backend calls for loading the thread again (`ensure`), not for sending a prompt
  // again (`resend`). With revision -1, a view from a backend that counts from 1 again doesn't
  // look older than the 9 seen before.
  expect(session()).toMatchObject({ status: 'error', errorRecovery: 'ensure', revision: -1 })
  // The flag on the turn has to be cleared as well as the status, since no further event from the
  // lost process will end it.
  expect(session().turns[0]!.streaming).toBe(false)
})

const summary = (threadId: string, title: string) =>
  ({
    threadId,
    title,
    cwd: '/',
    updatedAt: '2026-01-01',
    pending: [],
    purpose: 'default',
    archived: false,
  }) as unknown as AiThreadSummary

test('an archived thread offers Undo until it is unarchived in another way', async () => {
  const { undoOfferedSince } = await import('../../app/undo-toasts.ts')
  backend.answers.set_ai_session_archived = () => null
  for (const id of ['a', 'b']) backend.emit('ai-thread-summary:changed', { summary: summary(id, id) })
  for (const id of ['a', 'b']) {
    // Limits the search to offers made from here on, so that the offer for thread "a" isn't taken
    // for that of "b".
    const before = performance.now()
    await store.setAiSessionArchived(id, true)
    // The offer may depend on Vue watchers, which run only after the current tick.
    await nextTick()
    expect(undoOfferedSince(store.state, before)).toBeTruthy()
    // The summary says `archived: false`, as if the thread had been unarchived on another device.
    // There is nothing left to undo then.
    backend.emit('ai-thread-summary:changed', { summary: summary(id, id) })
    await expect.poll(() => undoOfferedSince(store.state, before)).toBeNull()
  }
})

test('summary events override a list that was requested before them', async () => {
  backend.answers.list_ai_thread_summaries = () => [summary('a', 'old'), summary('b', 'gone')]
  // The list is requested first but arrives last, with data older than both events. Taken as it
  // is, it would bring back the title "old" for "a" and the removed thread "b".
  const arrive = backend.hold('list_ai_thread_summaries')
  const loaded = store.loadAiThreadSummaries()
  backend.emit('ai-thread-summary:changed', { summary: summary('a', 'new') })
  backend.emit('ai-thread-summary:removed', { threadId: 'b' })
  arrive()
  await loaded
  expect(store.aiThreadSummaryList.value.map(({ title }) => title)).toEqual(['new'])
})

test('a setting for the next turn stays pending, and the next prompt uses it', async () => {
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1', { model: 'small' })
  await expect.poll(() => 'revision' in session()).toBe(true)
  const pendingSettings = { model: 'large', mode: 'plan' as const, appliesAt: 'nextTurn' as const }
  // The change arrives twice with the same revision, first as a patch and then in the reply. The
  // second must do no harm.
  backend.answers.update_ai_session_settings = () => {
    const fields = { pendingSettings }
    const patch = { threadId: 't1', viewEpoch: 0, baseRevision: 1, revision: 2 }
    backend.emit('ai-session-view:patch', { ...patch, ops: [{ kind: 'setFields', fields }] })
    return viewOf({ revision: 2, model: 'small', pendingSettings })
  }
  await store.applyAiSessionSettings(KEY, { model: 'large' })
  // The running turn keeps its settings, so `model` and `mode` stay as they were and the choice is
  // visible only in `pendingSettings`.
  expect(session()).toMatchObject({ model: 'small', mode: 'agent', pendingSettings })
  await store.sendAiPrompt(KEY, 'next')
  // The mode comes from `pendingSettings`. Taken from the session itself, it would be "agent".
  expect(sentPrompts()).toMatchObject([{ prompt: 'next', mode: 'plan' }])
})

test('the next prompt requests a thread again that failed to load, and shows a new error', async () => {
  backend.answers.ensure_ai_session_view = () => {
    throw new Error('Timed out loading this conversation.')
  }
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  await expect.poll(() => session().errorRecovery).toBe('ensure')
  // Sending starts another attempt to load. As that fails too, its error is shown and the prompt
  // doesn't stay in the thread as if it had been sent.
  expect(await store.sendAiPrompt(KEY, 'hello')).toBe(false)
  expect(session()).toMatchObject({ error: 'Timed out loading this conversation.', turns: [] })
  backend.answers.ensure_ai_session_view = () => viewOf()
  expect(await store.sendAiPrompt(KEY, 'hello')).toBe(true)
  expect(sentPrompts()).toMatchObject([{ prompt: 'hello' }])
  expect(session().error).toBeNull()
  // A failed load must not make the store start a new session, as the prompt would then end up
  // outside its thread.
  expect(backend.countCalls('create_ai_session')).toBe(0)
})

test('a prompt that is stopped while its thread is being loaded is not sent', async () => {
  const arrive = backend.hold('ensure_ai_session_view')
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  const sent = store.sendAiPrompt(KEY, 'hello')
  await store.stopAiSession(KEY)
  // The reply is still held here, so stopping has to settle the waiting prompt by itself.
  expect(await sent).toBe(false)
  expect(session()).toMatchObject({ status: 'ready', optimisticSubmittedTurn: null })
  arrive()
  // Loading goes on and its view is applied. Only then is it certain that the stopped prompt isn't
  // sent late.
  await expect.poll(() => 'revision' in session()).toBe(true)
  expect(sentPrompts()).toEqual([])
})

test.each([true, false])(
  'after a lost connection, a prompt counts as sent if the thread contains it: %s',
  async hasCome => {
    store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
    await expect.poll(() => 'revision' in session()).toBe(true)
    backend.answers.send_ai_session_prompt = payload => {
      // The page chooses the id of the user turn and sends it with the request. After a lost
      // connection it can look for exactly this turn in the thread, rather than for a similar
      // text.
      const { turnIds } = (payload as unknown as { request: { turnIds: { userTurnId: string } } }).request
      const turns = hasCome ? [turn(turnIds.userTurnId, 'user', 'hello')] : []
      // The connection breaks once more before the thread is read.
      backend.answers.get_ai_session_view = () => {
        // The first read fails and installs a reply that works. The store must therefore try to
        // read again before it decides whether the prompt has arrived.
        backend.answers.get_ai_session_view = () => viewOf({ revision: 30, turns })
        throw new LostRequest('The connection to the computer was lost.')
      }
      throw new LostRequest('The connection to the computer was lost.')
    }
    expect(await store.sendAiPrompt(KEY, 'hello')).toBe(hasCome)
    expect(session().error).toBe(hasCome ? null : 'Not sent: the computer was out of reach.')

    const busy = viewOf({ revision: 35, status: 'streaming' })
    backend.emit('ai-session-view:changed', { threadId: 't1', view: busy })
    // A prompt sent during a turn may wait in the queue instead of appearing among the turns. This
    // entry carries none of the ids from the request, so it has to be recognised without them.
    const queuedPrompts = hasCome ? [{ id: 'q', text: 'and then' } as QueuedPrompt] : []
    backend.answers.send_ai_session_prompt = () => {
      backend.answers.get_ai_session_view = () => viewOf({ ...busy, revision: 40, queuedPrompts })
      throw new LostRequest('The connection to the computer was lost.')
    }
    expect(await store.steerAiPrompt(KEY, 'and then')).toBe(hasCome)

    // When the prompt is sent again, the error must disappear.
    backend.answers.send_ai_session_prompt = () => ({ ...busy, revision: 50 })
    // With the reply held, the error can only disappear because of the new attempt, not because of
    // its success.
    const arrive = backend.hold('send_ai_session_prompt')
    const again = store.steerAiPrompt(KEY, 'and then')
    await expect.poll(() => session().error).toBeNull()
    arrive()
    await again
  },
)

test.each<[string, () => unknown, object]>([
  ['loads the thread', () => {}, { error: null, revision: 1 }],
  // Unlike a thread, a prompt isn't loaded again automatically. Its error must stay until the user sends it again.
  [
    'keeps the error of an unsent prompt',
    () => store.sendAiPrompt(KEY, 'hello'),
    { error: 'Not sent: the computer was out of reach.', errorRecovery: 'resend' },
  ],
])('a phone that was out of reach %s', async (_, press, left) => {
  backend.answers.ensure_ai_session_view = () => {
    throw new LostRequest('The computer was out of reach.', true)
  }
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  await expect.poll(() => session().error).toBe('The computer was out of reach.')
  await press()

  backend.answers.ensure_ai_session_view = () => viewOf()
  // This command returns no thread, so in the first case the view with revision 1 has to come from
  // `ensure_ai_session_view`.
  backend.answers.get_ai_session_view = () => null
  await store.refreshAiSessionThread('t1')
  expect(session()).toMatchObject(left)
})

test('a new view keeps "Retry" for an unsent prompt, until another device has sent one', async () => {
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  await expect.poll(() => 'revision' in session()).toBe(true)
  backend.answers.send_ai_session_prompt = () => {
    throw new LostRequest('The computer was out of reach.', true)
  }
  backend.answers.get_ai_session_view = () => viewOf()
  expect(await store.sendAiPrompt(KEY, 'hello')).toBe(false)
  // The view reports no error, because only this page knows that the prompt failed. Its revision
  // is taken over, but the page's own error and "Retry" must remain.
  backend.emit('ai-session-view:changed', { threadId: 't1', view: viewOf({ revision: 2 }) })
  expect(session()).toMatchObject({ errorRecovery: 'resend', revision: 2, status: 'error' })
  expect(session().error).toContain('Not sent')
  const patch = { threadId: 't1', viewEpoch: 0, baseRevision: 2, revision: 3 }
  // The id "u1" isn't one of this page's, so the turn was sent elsewhere. "Retry" would now risk
  // sending a prompt that is in the thread already.
  const ops = [{ kind: 'upsertTurn', index: 0, turn: turn('u1', 'user', 'hello') }]
  backend.emit('ai-session-view:patch', { ...patch, ops })
  expect(session()).toMatchObject({ error: null, errorRecovery: null, revision: 3 })
})

// "Retry" sends the last prompt in the thread again if the composer is empty.
test.each<[string, () => void]>([
  ['was deleted', () => store.updateAiSessionComposer(KEY, { text: '' })],
  [
    'was queued on another device',
    () => {
      // The queue now holds the same text as the unsent prompt, so sending it again would run it
      // twice.
      const queuedPrompts = [{ id: 'q', text: 'hello' } as QueuedPrompt]
      backend.emit('ai-session-view:changed', {
        threadId: 't1',
        view: viewOf({ revision: 2, queuedPrompts }),
      })
    },
  ],
])('"Retry" is no longer offered for an unsent prompt that %s', async (_, change) => {
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  await expect.poll(() => 'revision' in session()).toBe(true)
  backend.answers.update_ai_session_composer = () => null
  backend.answers.send_ai_session_prompt = () => {
    throw new LostRequest('The computer was out of reach.', true)
  }
  expect(await store.sendAiPrompt(KEY, 'hello')).toBe(false)
  // Puts the unsent text into the composer, where the user can edit or delete it. This alone must
  // not withdraw "Retry", as the next check shows.
  store.updateAiSessionComposer(KEY, { text: 'hello' })
  expect(session()).toMatchObject({ errorRecovery: 'resend', status: 'error' })
  change()
  expect(session()).toMatchObject({ error: null, status: 'ready' })
})

test('an answer that fails, or comes after another one, leaves the thread unchanged', async () => {
  const permission = { requestId: 'r1', toolTitle: 'Edit', toolKind: 'edit', options: [] }
  const asking = { status: 'awaiting-input', pendingPermissions: [permission] } as unknown as AiSessionView
  backend.answers.ensure_ai_session_view = () => viewOf({ ...asking, backendSessionId: 's1' })
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  await expect.poll(() => 'revision' in session()).toBe(true)
  backend.answers.get_ai_session_view = () => viewOf({ ...asking, backendSessionId: 's1' })
  backend.answers.respond_ai_pending_input = () => {
    throw new Error('The computer is out of reach.')
  }
  // The error goes to the caller, which can show it beside the request. The session itself stays
  // as it was, so the permission can still be answered.
  await expect(store.respondPermission(KEY, 'yes', 'r1')).rejects.toThrow('out of reach')
  // The agent's own session may have ended before the answer arrives.
  expect(backend.calls).toContainEqual([
    'respond_ai_pending_input',
    expect.objectContaining({ sessionId: 't1' }),
  ])
  expect(session()).toMatchObject({ status: 'awaiting-input', error: null })
  // Another answer came first: its patch arrives before this request is refused. The failure must
  // not restore the former state, or the thread would seem to be waiting although its turn is
  // running.
  backend.answers.respond_ai_pending_input = () => {
    const fields = { status: 'streaming' as const, pendingPermissions: [] }
    const patch = { threadId: 't1', viewEpoch: 0, baseRevision: 1, revision: 2 }
    backend.emit('ai-session-view:patch', { ...patch, ops: [{ kind: 'setFields', fields }] })
    throw new Error('This was answered already.')
  }
  await expect(store.respondPermission(KEY, 'yes', 'r1')).rejects.toThrow('answered already')
  expect(session()).toMatchObject({ status: 'streaming', error: null })
})

test('a thread never takes over the permission mode that its pane had', async () => {
  // The pane remembers `fullAccess`, but the thread's own view has no mode. If the pane's value
  // won, the agent could act without asking in a thread where nobody allowed that.
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'Old thread', 't1', { permissionMode: 'fullAccess' })
  await expect.poll(() => 'revision' in session()).toBe(true)
  expect(session().permissionMode).toBeNull()
})

test('a thread whose agent asks first also does so after a change to another agent', async () => {
  const modeOption = (meaning: { asksFirst?: true }): AgentConfigOption => ({
    id: 'mode',
    name: 'Mode',
    category: 'mode',
    currentValue: 'default',
    selectOptions: { type: 'ungrouped', options: [{ value: 'default', name: 'Default', ...meaning }] },
  })
  // The other agent has a mode of the same name, in which it doesn't ask.
  store.state.agentConfigOptions.other = [modeOption({})]
  // Both agents call their mode "default", but only this one marks it with `asksFirst`. Carrying
  // over the name alone would silently end the asking.
  const before = { permissionMode: 'default', configOptions: [modeOption({ asksFirst: true })] }
  backend.answers.ensure_ai_session_view = () => viewOf(before)
  backend.answers.update_ai_session_settings = () => viewOf({ revision: 2, provider: 'other' })
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  await expect.poll(() => 'revision' in session()).toBe(true)
  await store.applyAiSessionSettings(KEY, { provider: 'other' })
  // The user changed only the provider, and the store has to add the permission mode to the same
  // update. The last such call is examined, as a call consists of its name and its payload.
  expect(backend.calls.findLast(([name]) => name === 'update_ai_session_settings')).toMatchObject([
    'update_ai_session_settings',
    { update: { provider: 'other', permissionMode: ASKS_FIRST } },
  ])
})

test('a removed queued prompt can be restored, and the composer keeps its text', async () => {
  const { undoOfferedSince } = await import('../../app/undo-toasts.ts')
  const quoted = { contextId: 'c1', contextKind: 'selection', label: 'cart.ts' }
  const displaySegments = [
    { kind: 'text', text: 'and then' },
    { kind: 'paneContext', ...quoted },
  ] as PromptDisplaySegment[]
  const waiting = { id: 'q1', text: 'and then', modelText: null, kind: 'queue' as const, displaySegments }
  const composer = { text: 'half a thought', document: null, attachments: [] }
  const view = viewOf({ queuedPrompts: [{ ...waiting, attachments: [] }], composer })
  const actions: unknown[] = []
  // The revision grows with the actions, 2 after removing and 3 after restoring, because a reply
  // with an old number would be ignored. The prompt is absent from the first reply and back from
  // the second on.
  backend.answers.mutate_ai_session_queue = payload => {
    actions.push((payload as { action: unknown }).action)
    return {
      ...view,
      revision: 1 + actions.length,
      queuedPrompts: actions.length > 1 ? view.queuedPrompts : [],
    }
  }
  store.handleAiSessionViewChanged({ threadId: 't1', view })
  const before = performance.now()
  // Simulates a double click.
  store.removeQueuedPrompt(KEY, 'q1')
  // If this call reached the backend, it would count as the second action, and the prompt would
  // reappear. The list of actions below would also show two removals.
  store.removeQueuedPrompt(KEY, 'q1')
  await expect.poll(() => undoOfferedSince(store.state, before)).toBeTruthy()
  expect(session().queuedPrompts).toEqual([])
  await undoOfferedSince(store.state, before)!()
  expect(actions).toEqual([
    { kind: 'remove', id: 'q1' },
    { kind: 'restore', id: 'q1' },
  ])
  expect(session()).toMatchObject({ queuedPrompts: [waiting], composer })

  // A restarted backend can't put the prompt back into its queue, so the text must return to the composer.
  backend.answers.mutate_ai_session_queue = payload => {
    if ((payload as { action: { kind: string } }).action.kind === 'restore') throw new Error('It is gone.')
    return { ...view, revision: 9, queuedPrompts: [] }
  }
  // A new starting time is needed, as the search could otherwise find the earlier offer.
  const later = performance.now()
  store.removeQueuedPrompt(KEY, 'q1')
  await expect.poll(() => undoOfferedSince(store.state, later)).toBeTruthy()
  await undoOfferedSince(store.state, later)!()
  // The restored text goes in front of what the user has typed since, which must not be lost. The
  // quoted file isn't part of the plain text, so the composer's document is checked for it.
  expect(session().composer?.text).toMatch(/^and then\s+half a thought$/)
  expect(JSON.stringify(session().composer?.document)).toContain('cart.ts')
})

test('settings chosen while a thread is being loaded apply to its first prompt', async () => {
  const arrive = backend.hold('ensure_ai_session_view')
  // Replies with the requested settings merged into the view, as proof that the session's mode
  // comes from the saved change.
  backend.answers.update_ai_session_settings = payload =>
    viewOf({ revision: 2, ...(payload as { update: Partial<AiSessionView> }).update })
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  await store.applyAiSessionSettings(KEY, { mode: 'plan' })
  const sent = store.sendAiPrompt(KEY, 'hello')
  // The view that arrives now doesn't contain the chosen mode. The prompt must wait until the
  // settings have been sent after it, or it would run with the thread's former mode.
  arrive()
  expect(await sent).toBe(true)
  expect(sentPrompts()).toMatchObject([{ prompt: 'hello', mode: 'plan' }])
  expect(session().mode).toBe('plan')
})

test('a double click on Undo undoes the changes of a turn once', async () => {
  const fileChanges = { fileList: [], reverted: false } as unknown as AiTurn['fileChanges']
  const turns = [{ ...turn('a', 'assistant', 'done'), fileChanges }]
  store.handleAiSessionViewChanged({ threadId: 't1', view: viewOf({ turns }) })
  backend.answers.revert_turn_files = () => ({ unclear: [], restored: 1, left: [] })
  // Both calls start before the first reply, so the second can't rely on `reverted` and has to
  // notice the request that is still running.
  await Promise.all([store.revertTurnFiles(KEY, 'a'), store.revertTurnFiles(KEY, 'a')])
  expect(backend.countCalls('revert_turn_files')).toBe(1)
})

test('a turn that a phone stops without a connection ends once the computer is back', async () => {
  const turns = [{ ...turn('a', 'assistant', 'x'), streaming: true }]
  const view = viewOf({ revision: 2, status: 'streaming', turns })
  backend.answers.ensure_ai_session_view = () => view
  backend.answers.get_ai_session_view = () => view
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  await expect.poll(() => session().status).toBe('streaming')
  const stops: number[] = []
  backend.answers.stop_ai_session_thread = () => {
    stops.push(stops.length)
    if (stops.length > 1) return view
    // `remoteTransport` marks the failure as one of the connection and not as a refusal, so the
    // request to stop is kept for later.
    throw Object.assign(new Error('The computer is out of reach.'), { remoteTransport: true })
  }
  store.state.backendHealth.status = 'unresponsive'
  await store.stopAiSession(KEY)
  expect(session().error).toContain('Not stopped yet')
  // Nobody presses Stop again: the return of the connection alone must cause the second request.
  store.state.backendHealth.status = 'ready'
  await expect.poll(() => stops.length).toBe(2)
})

test('the project folder is not listed as a worktree before a thread has got its own', async () => {
  backend.addProject('/code/shop')
  backend.answers.list_git_worktrees = () => []
  // The project was added just now, so a page of its own is opened and initialised. Its `store`
  // and `session` hide the imported ones for the rest of this test.
  const store = await backend.openPage()
  await store.init()
  const session = () => store.state.aiSessions[KEY]!
  const { linkedWorktrees } = store.state.git
  // An empty list means that the worktrees are known and there are none. Without a list, there
  // would be nothing to which a worktree could wrongly be added.
  linkedWorktrees['id:/code/shop'] = []
  store.ensureAiSession(KEY, 'scripted', '/code/shop', 'New thread', 't1')
  await expect.poll(() => 'revision' in session()).toBe(true)
  const place = { projectRootPath: '/code/shop', target: 'newWorktree' as const }
  // The target is `newWorktree`, but the thread still has the project's own folder.
  // `listMadeWorktree` compares the two paths and lists nothing while they are the same.
  store.handleAiSessionViewChanged({ threadId: 't1', view: viewOf({ revision: 2, ...place }) })
  expect(session().target).toBe('newWorktree')
  expect(linkedWorktrees['id:/code/shop']).toEqual([])
})

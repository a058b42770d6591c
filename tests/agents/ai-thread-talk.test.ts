/*
 * Runs an agent backend end to end: the tests send it commands through `invoke` and watch the
 * thread's view that ThreadClient follows. A test usually opens a thread, sends a prompt, waits
 * with `until` or `idle` and then checks the turns, the queue or the settings. The prompt text
 * steers the agent: `say x` is answered with x, `edit F` writes a file, and a plain `long` keeps a
 * turn busy until something stops it. The tests share one imported backend and project, and some
 * compare complete lists of threads, so threads left over from another test would make them fail.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { AiSessionView, AiTurn } from '@shared/ai/session-records.ts'
import type { AttachmentPayload } from '@shared/ai/prompt-records.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { backend, project, restart } from '../support/agent-project.ts'
import { textOfTurn, ThreadClient } from '../support/thread-client.ts'

/**
 * Carries its data inline and has no path. Once stored it is the other way round: the view has a
 * path and `dataBase64` is null. The size of 3 matches the bytes 1, 2, 3 that the restart test
 * reads back from the stored file.
 */
const image: AttachmentPayload = {
  kind: 'image',
  name: 'shot.png',
  mimeType: 'image/png',
  size: 3,
  path: null,
  dataBase64: 'AQID',
}

test('a failed command is shown with its output and exit code', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('run')
  // Turns alternate between person and agent, so index 0 is the prompt and index 1 the answer,
  // whose first item is the tool call.
  const [item] = (await thread.idle()).turns[1]!.items
  expect(item).toMatchObject({ call: { success: false, terminalExitCode: 3, kind: 'execute' } })
  // The check of `kind` narrows the item to a tool call. For a missing item or another kind the
  // expression isn't a string, and the expectation fails.
  expect(item?.kind === 'tool' && item.call.output).toContain('2 problems')
})

test('the agent starts while the person still writes', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  const draft = { threadId: thread.threadId, attachments: [], document: null }
  // Only the draft is saved here and no prompt is sent. The session id that appears afterwards
  // shows that the agent was started, while the list of turns is still empty.
  await backend.invoke('update_ai_session_composer', { ...draft, text: 'こん' })
  expect((await thread.until(view => view.backendSessionId !== null)).turns).toEqual([])
})

test('attachments and drafts are stored as files and survive a restart', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  const draft = { text: 'half a thought', attachments: [image], document: { type: 'doc' } }
  // The draft is saved before another prompt is sent. It must outlive that prompt as well as the
  // restart, so sending may not empty the composer here.
  await backend.invoke('update_ai_session_composer', { threadId, ...draft })
  await thread.send('say thanks', { attachments: [image], displayText: 'Thanks for this' })
  await thread.idle()
  // The turn has to be finished first, because this test is about stored content and not about an
  // interrupted turn.
  await restart()
  const view = (await backend.invoke('get_ai_session_view', { threadId }))!
  const [stored] = view.composer.attachments
  expect(view.composer).toMatchObject({ text: 'half a thought', document: { type: 'doc' } })
  expect([...readFileSync(stored!.path!)]).toEqual([1, 2, 3])
  // Item 0 of the prompt is its text and item 1 the attachment. The draft and the prompt carry the
  // same image, and both must refer to the same stored path.
  expect(view.turns[0]!.items[1]).toMatchObject({ attachment: { path: stored!.path, dataBase64: null } })
  // `displayText` is what the turn shows in place of the prompt `say thanks`.
  expect(textOfTurn(view, 0)).toBe('Thanks for this')
})

test('changed settings apply at once, or with the next turn if the agent is busy', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project, model: 'large' })
  const { threadId } = thread
  const update = (change: object) =>
    backend.invoke('update_ai_session_settings', { threadId, update: change })
  // Reads the value from the session's config options and not from the thread's own fields. That
  // way a setting that was stored but never reached these options is noticed.
  const current = (category: string) =>
    thread.follow().configOptions.find(option => option.category === category)?.currentValue
  // Starts the agent without a prompt, so that the options can be checked before there is a turn.
  await backend.invoke('start_ai_session_runtime', { threadId })
  expect(current('model')).toBe('large')
  await update({ permissionMode: 'fullAccess' })
  expect(current('mode')).toBe('fullAccess')
  await thread.send('long')
  // Without this wait the update could arrive while the agent is still idle and be applied at once
  // instead of becoming pending.
  await thread.until(({ status }) => status === 'streaming')
  // The reply keeps the model in use and names the new one separately: `large` stays until the
  // next turn, and `small` waits in `pendingSettings`.
  expect(await update({ model: 'small' })).toMatchObject({
    model: 'large',
    pendingSettings: { model: 'small', appliesAt: 'nextTurn' },
  })
  // `long` doesn't end by itself, so the interrupting prompt both ends it and starts the turn that
  // takes over the pending model. Full access is still set, which is why the edit needs no answer
  // to a permission question.
  await thread.send('edit A.md', { queuePolicy: 'interrupt' })
  const view = await thread.idle()
  expect([current('model'), view.model, view.pendingSettings]).toEqual(['small', 'small', null])
  expect(existsSync(join(project, 'A.md'))).toBe(true)

  // Leaving the plan mode restores the previous permission mode.
  await update({ mode: 'plan' })
  expect(current('mode')).toBe('plan')
  await update({ mode: 'agent', permissionMode: null })
  // A `permissionMode` of null means that nothing special is granted, and it appears as `ask` in
  // the options.
  expect(current('mode')).toBe('ask')

  // Revoking full access applies to the running turn; granting it applies to the next one.
  await update({ permissionMode: 'fullAccess' })
  await thread.send('long')
  await thread.until(({ status }) => status === 'streaming')
  await update({ permissionMode: 'ask' })
  // The turn is still running at this point, so the revoked access has to arrive without a new
  // prompt.
  await thread.until(() => current('mode') === 'ask')
  expect(await update({ permissionMode: 'fullAccess' })).toMatchObject({
    permissionMode: 'ask',
    pendingSettings: { permissionMode: 'fullAccess' },
  })
  // Takes back the grant that is still pending. Otherwise it would apply to the next turn, and the
  // steps below would run with full access.
  await update({ permissionMode: null })
  await backend.invoke('stop_ai_session_thread', { threadId })
  await thread.idle()

  // A queued prompt starts the next turn, so the changed mode applies to it.
  await thread.send('long')
  await thread.until(({ status }) => status === 'streaming')
  const { queuedPromptId } = await thread.send('say later', { queuePolicy: 'queue', mode: 'agent' })
  // The queued prompt was sent with the mode `agent`, but the later change to `plan` must win once
  // the prompt is steered into a turn.
  await update({ mode: 'plan' })
  const action = { kind: 'steer', id: queuedPromptId! } as const
  await backend.invoke('mutate_ai_session_queue', { threadId, action })
  // The last turn is the agent's answer, so the one before it is the prompt, which records the
  // mode it was sent with.
  await thread.until(({ turns }) => turns.at(-2)?.mode === 'plan')
  await thread.idle()
  await thread.send('long')
  await thread.until(({ status }) => status === 'streaming')
  await update({ mode: 'agent' })
  // No prompt follows here. Ending the turn must be enough to apply the pending mode, or the wait
  // below would never finish.
  await backend.invoke('stop_ai_session_thread', { threadId })
  await thread.until(({ mode, pendingSettings }) => mode === 'agent' && !pendingSettings)

  // The provider changes between two turns of the same thread, which must then still answer the
  // next prompt.
  await update({ provider: 'small' })
  await thread.send('hello')
  expect(textOfTurn(await thread.idle())).toBe('You said: hello')
})

test('Stop holds back queued prompts until another one is sent, which they precede', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  // Leaves the thread with an answer that was cut off and one prompt in the queue. The wait for
  // some text makes sure that the turn is really being answered when it is stopped.
  const stop = async () => {
    await thread.send('long')
    await thread.until(view => textOfTurn(view).length > 5)
    await thread.send('say held', { queuePolicy: 'queue' })
    await backend.invoke('stop_ai_session_thread', { threadId })
  }
  await stop()
  const dispatchError = 'You stopped the agent before it was sent.'
  const stopped = await thread.until(({ status }) => status === 'ready')
  // The thread is ready, yet the prompt stays in the queue. The `dispatchError` marks it as held
  // back, so it isn't sent just because the agent is free.
  expect(stopped.queuedPrompts).toMatchObject([{ text: 'say held', dispatchError }])
  await thread.send('say after')
  // Checks the queue and the status along with the count, since the last turn may already be in
  // the list while its answer is still being written.
  const isAllSaid = (count: number) => (view: AiSessionView) =>
    view.turns.length === count && !view.queuedPrompts.length && view.status === 'ready'
  // Three prompts with one answer each make 6 turns: `long` at 0, `say held` at 2 and `say after`
  // at 4. The answers to the last two are therefore at 3 and 5.
  const said = await thread.until(isAllSaid(6))
  expect([textOfTurn(said, 3), textOfTurn(said, 5)]).toEqual(['held', 'after'])

  // A prompt that comes while the turn is still being stopped starts a new turn.
  await stop()
  // Unlike in the first round, nothing waits for `ready` between the stop and this prompt. The
  // round adds 6 more turns, which gives 12 in all, with the answers at 9 and 11.
  await thread.send('say after', { queuePolicy: 'steer' })
  const view = await thread.until(isAllSaid(12))
  expect([textOfTurn(view, 9), textOfTurn(view, 11)]).toEqual(['held', 'after'])
})

test("a late Stop doesn't affect the next turn, unless both belong to a goal", async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  await thread.send('say one')
  const [{ id: userTurnId }] = (await thread.idle()).turns as [AiTurn]
  const objective = 'Ship it'
  // Names the turn that the person meant to stop. The id belongs to the first prompt, which was
  // answered long before, so each call imitates a click that arrives too late.
  const stop = () => backend.invoke('stop_ai_session_thread', { threadId, userTurnId })
  await thread.send('long')
  await thread.until(view => textOfTurn(view).length > 5)
  await stop()
  const goal = { threadId, objective, operationId: 'one', initialPrompt: { prompt: objective } }
  // The running turn has another id than the one given to `stop`, so it must go on.
  expect((await backend.invoke('get_ai_session_view', { threadId }))!.status).toBe('streaming')
  await backend.invoke('start_ai_thread_goal', goal)
  // The same outdated id does take effect now that a goal is active: the thread becomes ready and
  // the goal is paused.
  await stop()
  expect(await thread.until(({ status }) => status === 'ready')).toMatchObject({ goal: { status: 'paused' } })
})

test('a turn that was interrupted by a kill can be resumed first, and queued prompts follow', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('long')
  await thread.until(view => textOfTurn(view).includes('Step 1.'))
  await thread.send('say two', { queuePolicy: 'queue' })
  // Is sent after `say two` but is expected before it, because a steering prompt goes ahead of a
  // queued one.
  await thread.send('say one', { queuePolicy: 'steer' })
  await restart()
  // Opens the same thread by its id. The view then offers a `nextStep`, whose id ties a prompt to
  // the interrupted turn.
  const again = await ThreadClient.open(backend, { cwd: project, threadId: thread.threadId })
  const { nextStep } = again.view!
  // Another window or a phone still shows the button for a moment, and it is pressed there, too.
  const goOn = () => again.send('say on', { nextStepId: nextStep!.id })
  await goOn()
  // Uses the same `nextStepId` a second time. It must not create another turn, so `say on` appears
  // once in the list below.
  await goOn()
  const { turns } = await again.idle()
  // Keeps the index within all turns, since `textOfTurn` expects the position in the view and not
  // the position among the person's prompts.
  const said = turns.flatMap(({ role }, index) => (role === 'user' ? textOfTurn(again.view!, index) : []))
  expect(said).toEqual(['long', 'say on', 'say one', 'say two'])
})

test('clearing a thread starts a new epoch, and a deleted thread is gone', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  await thread.send('long')
  await thread.until(view => textOfTurn(view).length > 5)
  await thread.send('say never', { queuePolicy: 'queue' })
  // The three calls are started together, with the clearing first. `say never` was queued before
  // it and must vanish, while the prompt and the draft that come after it belong to the new epoch.
  const [cleared] = await Promise.all([
    backend.invoke('clear_ai_session_thread', { threadId }),
    // This prompt comes while the thread's agent is still being stopped.
    thread.send('say anew'),
    backend.invoke('update_ai_session_composer', { threadId, text: 'And', attachments: [], document: null }),
  ])
  expect(cleared).toMatchObject({ viewEpoch: 1, composer: { text: 'And' } })
  // Only `say anew` and its answer are left. Anything kept from before the clearing would raise
  // the count above 2.
  const view = await thread.until(({ status, turns }) => status === 'ready' && turns.length === 2)
  expect([textOfTurn(view), view.queuedPrompts]).toEqual(['anew', []])
  await backend.invoke('set_ai_session_generated_title', { threadId, title: 'My thread' })
  // The view had two entries, but the history counts a prompt and its answer as one turn.
  expect(await backend.invoke('list_ai_session_history', null)).toMatchObject([
    { label: 'My thread', turnCount: 1 },
  ])
  await backend.invoke('delete_ai_session_history_entry', { threadId })
  expect(await backend.invoke('get_ai_session_view', { threadId })).toBeNull()
  expect(await backend.invoke('list_ai_thread_summaries', null)).toEqual([])
})

test('one-shot requests return only text, whether prewarmed or not, and never ask for permission', async () => {
  const spec = { agentId: 'scripted', cwd: project, threadId: 'x', label: 'x', purpose: 'ephemeral' } as const
  const warmup = { warmupKey: 'key', threadPrefix: 'x', spec }
  await backend.invoke('prewarm_ephemeral_ai_request', warmup)
  const request = { timeoutMs: 10_000, purpose: 'test', responseSchema: null }
  // Repeats the key, the prefix and the spec of the warmup unchanged, so that the request can be
  // matched with the prepared session.
  const warm = { ...warmup, ...request, prompt: 'say {"a": 1}' }
  expect(await backend.invoke('run_warmable_ephemeral_ai_request', warm)).toBe('{"a": 1}')
  // The second way of asking: the session is created and started explicitly, with no warmup before
  // it.
  const { id } = await backend.invoke('create_ai_session', { spec })
  await backend.invoke('init_ai_session', { sessionId: id })
  const asked = { ...request, sessionId: id, threadId: 'x', prompt: 'edit SECRET.md' }
  // Nobody answers a permission question here. The call has to return all the same, and the file
  // must not have been written.
  await backend.invoke('send_ai_prompt_and_collect', asked)
  expect(existsSync(join(project, 'SECRET.md'))).toBe(false)
  // `long` doesn't end by itself, so the 200 ms run out and the call must be rejected instead of
  // waiting on. The new values come after the spread and replace those in `asked`.
  await expect(
    backend.invoke('send_ai_prompt_and_collect', { ...asked, prompt: 'long', timeoutMs: 200 }),
  ).rejects.toThrow('did not answer within')
})

test('a thread gets a title from an agent, and its unsent draft is kept for the next thread', async () => {
  const settings = { aiTitleProvider: 'scripted' } as AppSettings
  await backend.invoke('save_settings', { settings })
  const asked = await backend.invoke('prepare_ai_title_generation', {
    cwd: project,
    userPrompt: 'please mend the "login" page',
  })
  // The prepared request supplies what the session needs. The thread id and the purpose come after
  // the spread, so they take precedence over fields of the same name.
  const spec = { ...asked!, threadId: 'x', purpose: 'ephemeral' as const }
  const { id: sessionId } = await backend.invoke('create_ai_session', { spec })
  const request = { sessionId, threadId: 'x', responseSchema: null, ...asked! }
  const raw = await backend.invoke('send_ai_prompt_and_collect', request)
  // Neither the word `please` nor the quotation marks of the prompt are left in the title.
  expect(await backend.invoke('normalize_generated_ai_title', { raw })).toBe('mend the login page')

  const unsent = await ThreadClient.open(backend, { cwd: project })
  const draft = { text: 'half a thought', attachments: [], document: null }
  await backend.invoke('update_ai_session_composer', { threadId: unsent.threadId, ...draft })
  // Opens another thread in the same project. Its composer must start empty, while the unsent text
  // stays listed under the id of the thread in which it was written.
  const next = await ThreadClient.open(backend, { cwd: project })
  expect(next.follow().composer.text).toBe('')
  expect(await backend.invoke('list_unsent_ai_prompts', { root: project })).toMatchObject([
    { id: unsent.threadId, text: 'half a thought' },
  ])
})

test('a session without a stored thread reports its events in order', async () => {
  const spec = { agentId: 'scripted', cwd: project, threadId: 'x', label: 'x' }
  const { id: sessionId } = await backend.invoke('create_ai_session', { spec })
  // Comes before the session is initialised, because the `init` event is expected in the list
  // below and would otherwise be sent before anyone asked for it.
  await backend.invoke('set_ai_event_interest', { sessionIds: [sessionId] })
  await backend.invoke('init_ai_session', { sessionId })
  expect(await backend.invoke('get_ai_session_config_options_by_session_id', { sessionId })).toHaveLength(2)
  const prompt = {
    prompt: 'say hello',
    attachments: [],
    recordUserPrompt: true,
    mode: 'agent',
    submittedAtMs: 1,
  }
  await backend.invoke('send_ai_prompt', { sessionId, ...prompt })
  await backend.event('ai-session:event', ({ event }) => event.kind === 'done')
  // `backend.events` holds events of other kinds as well, so those of the session are picked out
  // in the order of their arrival.
  const kinds = backend.events.flatMap(({ event, payload }) =>
    event === 'ai-session:event' ? [(payload as { event: { kind: string } }).event.kind] : [],
  )
  // The update of the available commands is left out, so neither its position nor its number
  // matters. The order of the remaining events is fixed.
  expect(kinds.filter(kind => kind !== 'available-commands-update')).toEqual([
    'init',
    'config-options-update',
    'text-delta',
    'text-complete',
    'turn-complete',
    'done',
  ])
})

test('a goal keeps the agent working until the agent stops it', async () => {
  // With full access the edits don't stop at a permission question, so the goal can go from turn
  // to turn unattended.
  const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
  const goal = { threadId: thread.threadId, operationId: 'o', objective: 'notes' }
  const initialPrompt = { prompt: 'edit G.md' }
  await backend.invoke('start_ai_thread_goal', { ...goal, initialPrompt })
  // Repeats the call with the same `operationId`. It must succeed without sending the initial
  // prompt again, as turn 2 is expected to be the continuation.
  await backend.invoke('start_ai_thread_goal', { ...goal, initialPrompt })
  const view = await thread.until(now => now.turns.length > 4)
  // Turn 0 is the initial prompt and turn 1 its answer. Turn 2 is a prompt that no person sent,
  // which shows that the backend keeps the goal going.
  expect(textOfTurn(view, 2)).toContain('Go on with your goal')
  await backend.invoke('stop_ai_session_thread', { threadId: thread.threadId })
  const { goal: stopped, turns } = await thread.idle()
  expect(stopped?.status).toBe('paused')
  // Gives a wrongly started continuation time to appear. Without the pause the count could be
  // compared before such a turn exists.
  await new Promise(done => setTimeout(done, 100))
  expect(thread.follow().turns).toHaveLength(turns.length)
})

test('prompts that are queued behind a failed turn wait for the person, who can choose any of them', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  // Ends by itself, unlike a plain `long`, but lasts long enough for two prompts to be queued and
  // one of them to be edited.
  await thread.send('long 300')
  const [first, second] = [await thread.send('say one'), await thread.send('say two', { historyText: 'two' })]
  // The first queued prompt is turned into one that fails, so the second then stands behind a
  // failed turn.
  await backend.invoke('mutate_ai_session_queue', {
    threadId,
    action: { kind: 'edit', id: first.queuedPromptId!, text: 'fail' },
  })
  const failed = await thread.until(({ status }) => status === 'error')
  expect(failed.queuedPrompts).toMatchObject([{ text: 'say two', dispatchError: expect.any(String) }])
  // The history has the edited text in place of `say one`. It also contains the `historyText` of
  // the second prompt, although that one hasn't been sent yet.
  expect(failed.promptHistory).toEqual(['long 300', 'fail', 'two'])
  const key = failed.backendSessionId!
  const event = { kind: 'error', message: 'x' } as const
  expect(await backend.invoke('resolve_ai_runtime_notification', { sessionKey: key, event })).toMatchObject({
    body: 'x',
  })
  // The held prompt is sent at the person's request, even though the turn before it failed.
  const resend = { kind: 'resend', id: second.queuedPromptId! } as const
  await backend.invoke('mutate_ai_session_queue', { threadId, action: resend })
  expect(textOfTurn(await thread.idle())).toBe('two')
})

test('prompts that Stop held back are sent together in order, whichever one is chosen', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  await thread.send('long 300')
  await thread.send('say first', { queuePolicy: 'steer' })
  const { queuedPromptId } = await thread.send('then second', { queuePolicy: 'steer' })
  await backend.invoke('stop_ai_session_thread', { threadId })
  // Waits until both prompts are marked as held back. If one were steered earlier, the test
  // wouldn't show that choosing one sends them together.
  await thread.until(
    ({ queuedPrompts, status }) =>
      status === 'ready' && queuedPrompts.filter(({ dispatchError }) => dispatchError).length === 2,
  )
  const action = { kind: 'steer', id: queuedPromptId! } as const
  await backend.invoke('mutate_ai_session_queue', { threadId, action })
  const view = await thread.idle()
  // The second prompt was chosen, but both go out in one turn in their original order, joined by a
  // blank line. With `long 300` and its answer that makes 4 turns.
  expect([view.turns.length, textOfTurn(view)]).toEqual([4, 'first\n\nthen second'])
})

test('lists contain only threads with messages', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  expect(await backend.invoke('list_ai_thread_summaries', null)).toEqual([])
  // Detaching a thread without messages removes it entirely, so its view is null afterwards. The
  // thread with messages below is detached as well but stays in the history.
  await backend.invoke('detach_ai_session_thread', { threadId })
  expect(await backend.invoke('get_ai_session_view', { threadId })).toBeNull()
  const other = await ThreadClient.open(backend, { cwd: project })
  await other.send('say hello')
  await other.idle()
  await backend.invoke('detach_ai_session_thread', { threadId: other.threadId })
  expect(await backend.invoke('list_ai_session_history', null)).toMatchObject([{ generatedTitle: null }])
})

test("an agent can't exceed its limit of tool calls for a prompt", async () => {
  await backend.invoke('save_settings', { settings: { aiMaxTurns: 3 } as AppSettings })
  const thread = await ThreadClient.open(backend, { cwd: project })
  // Makes exactly as many calls as the limit of 3 allows, which must not count as exceeding it.
  await thread.send('tools 3')
  expect(await thread.idle()).toMatchObject({ status: 'ready' })
  // The calls of the previous prompt don't matter, since the limit applies to each prompt. Here
  // `idle` also returns for a turn that ended with an error.
  await thread.send('tools 300')
  const { error, turns } = await thread.idle()
  expect(error).toContain('as many steps as it may')
  // On a busy machine the agent makes some more calls before it is stopped.
  expect(turns.at(-1)!.items.length).toBeLessThan(100)
})

/*
 * Runs threads against a scripted agent through the backend's commands and checks what happens to
 * requests that wait for a person: questions, permissions and plan approvals. A test opens a
 * thread, sends a prompt that makes the agent ask, waits for the pending request in the view, and
 * then answers it, replaces it or restarts the backend first. After a restart, a new client with
 * the same thread id picks the thread up again. User and agent turns alternate from index 0, so a
 * prompt and its reply add two turns, and replies have odd indexes.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { backend, project, restart } from '../support/agent-project.ts'
import { textOfTurn, ThreadClient } from '../support/thread-client.ts'

test('a question keeps its partial answers, and the agent receives them', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  await thread.send('ask')
  const { pendingQuestions, status } = await thread.until(view => view.pendingQuestions.length > 0)
  const [question] = pendingQuestions
  // The count of 3 is there before anybody has answered, so a request can arrive with answers
  // already filled in.
  expect([status, question!.answers]).toEqual(['awaiting-input', { count: 3 }])
  expect(question!.questions).toMatchObject([
    { id: 'color', type: 'single-select', required: true, options: [{ value: 'red' }, { value: 'blue' }] },
    { id: 'count', type: 'integer', min: 1, max: 9 },
    { id: 'note', type: 'text' },
  ])
  const activity = () => backend.invoke('list_activity', null)
  // While the question waits, the turn still counts as live, and what can be stopped is the turn
  // itself.
  expect(await activity()).toMatchObject([{ kind: 'aiThread', threadId, live: true, stop: 'aiTurn' }])
  const { requestId } = question!
  const answers = { color: 'blue', count: 5, note: '' }
  // Answered on two devices at the same time.
  for (const [field, answer] of Object.entries(answers))
    await backend.invoke('update_ai_pending_question_answers', {
      threadId,
      requestId,
      answers: { [field]: answer },
    })
  // Each call above carried a single field, so this equality needs a merge by field. If an update
  // replaced the stored answers, only the note would be left. The count also has to change from
  // its initial 3 to 5.
  expect(thread.follow().pendingQuestions[0]!.answers).toEqual(answers)
  // The session id has the prefix `ai:` here, while later tests pass the bare thread id to the
  // same command. Both forms have to keep working.
  const given = { sessionId: `ai:${threadId}`, requestId, action: 'accept', answers } as const
  await backend.invoke('respond_ai_pending_input', given)
  // Three answers go in and two reach the agent: the optional note was left blank and is omitted.
  expect(textOfTurn(await thread.idle())).toBe('You said: accept {"color":"blue","count":5}')
  // A request takes one answer. Repeating the identical response is an error and isn't silently
  // accepted.
  await expect(backend.invoke('respond_ai_pending_input', given)).rejects.toThrow('answered already')
  // The turn is over, but the thread stays listed because its agent process can still be stopped.
  // Closing the thread removes the entry.
  expect(await activity()).toMatchObject([{ threadId, live: false, stop: 'aiAgentProcess' }])
  await backend.invoke('close_ai_session_thread', { threadId })
  expect(await activity()).toEqual([])
})

// SIGKILL can't be handled by the process, so the request has to be stored by the time it is
// shown. SIGTERM covers the path where the backend can still react.
test.each(['SIGKILL', 'SIGTERM'] as const)(
  'a permission request survives a restart (%s), and answering it continues the work',
  async signal => {
    const thread = await ThreadClient.open(backend, { cwd: project })
    await thread.send('edit NOTES.md')
    await thread.until(view => view.pendingPermissions.length > 0)
    await restart(signal)
    // The summaries are read before any client opens the thread again, so the request has to be
    // known without that.
    const [summary] = await backend.invoke('list_ai_thread_summaries', null)
    expect(summary).toMatchObject({
      activity: 'needsAttention',
      busy: false,
      pending: [{ kind: 'permission' }],
    })
    const again = await ThreadClient.open(backend, { cwd: project, threadId: thread.threadId })
    expect(again.view).toMatchObject({ status: 'awaiting-input', pendingPermissions: [{ recovered: true }] })
    await again.answer('always')
    // The interrupted turn keeps its two entries (0 and 1). The answer becomes a user turn of its
    // own at index 2, and the continued work is turn 3.
    await again.until(view => view.turns.length === 4)
    expect(textOfTurn(again.view!, 2)).toBe('Allowed: Edit NOTES.md')
    // After the restart the agent asks again, which the earlier answer covers.
    const view = await again.idle()
    expect([view.status, view.recoveredContextMode]).toEqual(['ready', 'replayed'])
    // No second answer was given, so the file can exist only if "always" also covered the repeated
    // request.
    expect(existsSync(join(project, 'NOTES.md'))).toBe(true)
    // The agent receives the chosen option.
    await again.send('edit NOTES.md more')
    await again.until(view => view.turns.length === 6)
    await again.idle()
  },
)

test('prompts that are queued behind a request wait for its answer after a restart, also with another agent', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('edit NOTES.md')
  await thread.until(view => view.pendingPermissions.length > 0)
  await thread.send('say before')
  await restart()
  const { threadId } = thread
  const again = await ThreadClient.open(backend, { cwd: project, threadId })
  const other = await ThreadClient.open(backend, { cwd: project })
  // The second queued prompt comes from another thread, whose agent sends it with a tool. That
  // thread becomes idle without waiting for the message to be handled.
  await other.send(`use message_thread ${JSON.stringify({ threadId, text: 'say later' })}`)
  await other.idle()
  await again.until(({ queuedPrompts }) => queuedPrompts.length === 2)
  await again.send('say last', { queuePolicy: 'queue' })
  // All three prompts stay queued while the permission is open, whether they came before the
  // restart, from another thread or just now.
  expect(again.follow()).toMatchObject({ pendingPermissions: [{}], queuedPrompts: [{}, {}, {}] })
  await again.answer()
  // Two turns from before the restart, two for the answer and its continuation, and three prompts
  // with their replies make ten. The replies to the queue are therefore at 5, 7 and 9, in the
  // order of queuing.
  await again.until(({ turns }) => turns.length === 10)
  const view = await again.idle()
  expect([5, 7, 9].map(at => textOfTurn(view, at))).toEqual([
    'before',
    expect.stringContaining('later'),
    'last',
  ])
})

test('a request from before a restart is dropped when a queued prompt is sent at once', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  await thread.send('edit NOTES.md')
  await thread.until(view => view.pendingPermissions.length > 0)
  const { queuedPromptId } = await thread.send('say instead')
  await restart()
  const again = await ThreadClient.open(backend, { cwd: project, threadId })
  // Steering sends the queued prompt without an answer to the old request, which must then vanish
  // and not block the thread.
  const action = { kind: 'steer', id: queuedPromptId! } as const
  await backend.invoke('mutate_ai_session_queue', { threadId, action })
  // The fourth turn appears as soon as the reply begins, so the status is needed as well to read
  // the complete text.
  const view = await again.until(({ status, turns }) => turns.length === 4 && status === 'ready')
  expect([textOfTurn(view), view.pendingPermissions]).toEqual(['instead', []])
})

test('comments on a plan are part of the conversation', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project, mode: 'plan' })
  await thread.send('plan')
  const { pendingPermissions } = await thread.until(view => view.pendingPermissions.length > 0)
  const { requestId } = pendingPermissions[0]!
  const answer = { action: 'decline', answers: {}, feedback: 'say shorter' } as const
  await backend.invoke('respond_ai_pending_input', { sessionId: thread.threadId, requestId, ...answer })
  // Feedback given with a decline is listed in the history like a prompt that was typed.
  expect((await thread.idle()).promptHistory).toEqual(['plan', 'say shorter'])
})

test('a prompt in place of an answer rejects the request and is handled next', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('edit NOTES.md')
  const { pendingPermissions } = await thread.until(view => view.pendingPermissions.length > 0)
  await thread.send('say last')
  const { requestId } = pendingPermissions[0]!
  // The second entry names a request that doesn't exist. It must be ignored, since a client may
  // still refer to something that was settled meanwhile.
  const inPlaceOf = [{ requestId, optionId: 'no' }, { requestId: 'answered long ago' }]
  const reply = await thread.send('say first', { queuePolicy: 'steer', inPlaceOf })
  // The request is already gone in the reply to the send, with no need to wait for the next view.
  expect(reply.pendingPermissions).toEqual([])
  const { turns } = await thread.idle()
  const said = turns.flatMap(({ role }, at) => (role === 'user' ? textOfTurn(thread.view!, at) : []))
  // The steered prompt overtakes the one that was queued earlier.
  expect(said).toEqual(['edit NOTES.md', 'say first', 'say last'])
  expect(existsSync(join(project, 'NOTES.md'))).toBe(false)
})

test('a plan from before a restart can be answered by a prompt alone', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project, mode: 'plan' })
  await thread.send('plan')
  await thread.until(view => view.pendingPermissions.length > 0)
  await restart()
  const { threadId } = thread
  const again = await ThreadClient.open(backend, { cwd: project, threadId })
  const { requestId } = again.view!.pendingPermissions[0]!
  const answer = { action: 'decline', answers: {}, feedback: 'say shorter' } as const
  await backend.invoke('respond_ai_pending_input', { sessionId: threadId, requestId, ...answer })
  const { promptHistory, turns } = await again.idle()
  // The decline adds no user turn of its own: the feedback is the whole turn. An allowed
  // permission, in contrast, shows up as a turn with "Allowed: …".
  expect(turns.flatMap(({ role }, at) => (role === 'user' ? textOfTurn(again.view!, at) : []))).toEqual([
    'plan',
    'say shorter',
  ])
  expect(promptHistory).toEqual(['plan', 'say shorter'])
})

test('a plan that is approved after a restart begins a turn of its own', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project, mode: 'plan' })
  await thread.send('plan')
  await thread.until(view => view.pendingPermissions.length > 0)
  await restart()
  const again = await ThreadClient.open(backend, { cwd: project, threadId: thread.threadId })
  await again.answer()
  const { turns } = await again.until(view => view.turns.length === 4)
  // The agent's earlier turn can't be resumed after the restart, so the approval starts turn 2,
  // and its source tells it apart from a typed prompt.
  expect(turns[2]).toMatchObject({ role: 'user', source: { kind: 'planFollowUp' } })
})

test('an approved plan is stored and ends the plan mode', async () => {
  const thread = await ThreadClient.open(backend, {
    cwd: project,
    mode: 'plan',
    permissionMode: 'fullAccess',
  })
  await thread.send('plan')
  const { pendingPermissions } = await thread.until(view => view.pendingPermissions.length > 0)
  // Full access doesn't skip this step: a plan still waits for approval.
  expect(pendingPermissions[0]).toMatchObject({
    planApproval: true,
    toolContent: expect.stringContaining('# Plan'),
  })
  const request = {
    provider: 'scripted',
    mode: 'plan',
    configOptions: [],
    pending: { kind: 'permission', pending: pendingPermissions[0]! },
    action: { kind: 'permissionOption', optionId: 'yes' },
  } as const
  // `as const` keeps the literal types of the request but makes its array readonly, so a fresh
  // array is passed in its place.
  const { settingsUpdate } = await backend.invoke('prepare_ai_plan_continuation', {
    request: { ...request, configOptions: [] },
  })
  // The settings that go with the chosen option are applied before the answer, because the answer
  // lets the agent go on.
  await backend.invoke('update_ai_session_settings', { threadId: thread.threadId, update: settingsUpdate! })
  await thread.answer()
  const view = await thread.idle()
  expect([textOfTurn(view), view.approvedPlan?.planText]).toEqual([
    'Then I begin.',
    expect.stringContaining('Look around'),
  ])
  await thread.send('say next')
  // With the approval, the person has chosen to be asked from now on.
  expect(await thread.idle()).toMatchObject({ mode: 'agent', permissionMode: 'ask' })
})

test('a thread that is switched from planning to work keeps its permission mode', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project, mode: 'plan' })
  const { threadId } = thread
  await thread.send('say planned')
  await thread.idle()
  await backend.invoke('update_ai_session_settings', { threadId, update: { mode: 'agent' } })
  await thread.send('say done')
  // Only the mode was changed, so the unset permission mode stays null. Approving a plan is
  // different, as it moves the thread to "ask".
  expect(await thread.idle()).toMatchObject({ mode: 'agent', permissionMode: null })
})

test('of two pending edits of a file, the second keeps the first', async () => {
  const notes = join(project, 'NOTES.md')
  writeFileSync(notes, 'old\n')
  const threads = await Promise.all([0, 1].map(() => ThreadClient.open(backend, { cwd: project })))
  await Promise.all(threads.map((thread, at) => thread.send(`edit NOTES.md line ${at}`)))
  // Both requests have to be pending before either is answered. Otherwise the second agent could
  // start from a file that already has the first line, and the test would prove nothing.
  await Promise.all(threads.map(thread => thread.until(view => view.pendingPermissions.length > 0)))
  for (const thread of threads) {
    await thread.answer()
    await thread.idle()
  }
  // Sorting makes the order of the lines irrelevant. The empty string is what `split` leaves after
  // the final newline.
  expect(readFileSync(notes, 'utf8').split('\n').toSorted()).toEqual(['', 'line 0', 'line 1', 'old'])
  // The second turn began before the first agent wrote, so its undo shows both lines and asks.
  const { fileChanges, id: turnId } = threads[1]!.view!.turns.at(-1)!
  expect(fileChanges).toMatchObject({ totalAdditions: 2, totalDeletions: 0 })
  const request = { threadId: threads[1]!.threadId, turnId, cwd: project }
  const { unclear } = await backend.invoke('revert_turn_files', request)
  // The file now holds lines from two threads, so it is reported as unclear, with its text from
  // before the turn, for a person to decide.
  expect(unclear).toMatchObject([{ path: notes, oldText: 'old\n' }])
})

test('revoked permissions must be asked for again', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
  const { threadId } = thread
  await thread.send('edit NOTES.md freely')
  await thread.idle()
  expect(readFileSync(join(project, 'NOTES.md'), 'utf8')).toBe('freely\n')
  await backend.invoke('update_ai_session_settings', { threadId, update: { permissionMode: null } })
  await thread.send('edit NOTES.md again')
  // The first edit needed no answer. After the mode is cleared, the same kind of prompt has to
  // wait again.
  await thread.until(view => view.pendingPermissions.length > 0)

  // Choosing the same mode again takes back what was allowed for the whole session.
  const asking = await ThreadClient.open(backend, { cwd: project, permissionMode: 'ask' })
  // Waits until the given turn either asks or finishes. The turn count is essential: in the second
  // run the view is still "ready" from the first, and without waiting for four turns the old view
  // would match at once.
  const run = async (turn: number) => {
    await asking.send('command')
    return asking.until(
      ({ pendingPermissions, status, turns }) =>
        turns.length === 2 * turn && (pendingPermissions.length > 0 || status === 'ready'),
    )
  }
  await run(1)
  await asking.answer('always')
  await asking.idle()
  // "Always" from the first run covers the second, which finishes without a request.
  expect((await run(2)).pendingPermissions).toEqual([])
  // The value equals the current mode, yet the update must not be skipped as a change of nothing,
  // because it also clears the remembered permission.
  const again = { threadId: asking.threadId, update: { permissionMode: 'ask' } }
  await backend.invoke('update_ai_session_settings', again)
  expect((await run(3)).pendingPermissions).toHaveLength(1)
})

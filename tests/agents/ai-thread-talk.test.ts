import type { AiSessionView, AiTurn } from '@shared/ai/session-records.ts'
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { AttachmentPayload } from '@shared/ai/prompt-records.ts'
import type { Project } from '@shared/contract/workspace.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { BackendClient } from '../support/backend-client.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { startAgentBackend, textOfTurn, ThreadClient } from '../support/thread-client.ts'

let folder: string
let project: string
let backend: BackendClient
const start = () => startAgentBackend(join(folder, 'data'))
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-talk-'))
  project = join(folder, 'project')
  mkdirSync(project)
  backend = await start()
})
afterEach(async () => {
  await backend.end('SIGKILL')
  await removeFolder(folder)
})
const image: AttachmentPayload = {
  kind: 'image',
  name: 'shot.png',
  mimeType: 'image/png',
  size: 3,
  path: null,
  dataBase64: 'AQID',
}

test('a question keeps its partial answers, and the agent receives them', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  await thread.send('ask')
  const { pendingQuestions, status } = await thread.until(view => view.pendingQuestions.length > 0)
  const [question] = pendingQuestions
  expect([status, question!.answers]).toEqual(['awaiting-input', { count: 3 }])
  expect(question!.questions).toMatchObject([
    { id: 'color', type: 'single-select', required: true, options: [{ value: 'red' }, { value: 'blue' }] },
    { id: 'count', type: 'integer', min: 1, max: 9 },
    { id: 'note', type: 'text' },
  ])
  const activity = () => backend.invoke('list_activity', null)
  expect(await activity()).toMatchObject([{ kind: 'aiThread', threadId, live: true, stop: 'aiTurn' }])
  const { requestId } = question!
  const answers = { color: 'blue', count: 5, note: '' }
  // The question is answered on two devices at the same time.
  for (const [field, answer] of Object.entries(answers))
    await backend.invoke('update_ai_pending_question_answers', {
      threadId,
      requestId,
      answers: { [field]: answer },
    })
  expect(thread.follow().pendingQuestions[0]!.answers).toEqual(answers)
  const given = { sessionId: `ai:${threadId}`, requestId, action: 'accept', answers } as const
  await backend.invoke('respond_ai_pending_input', given)
  expect(textOfTurn(await thread.idle())).toBe('You said: accept {"color":"blue","count":5}')
  await expect(backend.invoke('respond_ai_pending_input', given)).rejects.toThrow('answered already')
  expect(await activity()).toMatchObject([{ threadId, live: false, stop: 'aiAgentProcess' }])
  await backend.invoke('close_ai_session_thread', { threadId })
  expect(await activity()).toEqual([])
})

test.each(['SIGKILL', 'SIGTERM'] as const)(
  'a permission request survives a restart (%s), and answering it continues the work',
  async signal => {
    const thread = await ThreadClient.open(backend, { cwd: project })
    await thread.send('edit NOTES.md')
    await thread.until(view => view.pendingPermissions.length > 0)
    await backend.end(signal)
    backend = await start()
    const [summary] = await backend.invoke('list_ai_thread_summaries', null)
    expect(summary).toMatchObject({
      activity: 'needsAttention',
      busy: false,
      pending: [{ kind: 'permission' }],
    })
    const again = await ThreadClient.open(backend, { cwd: project, threadId: thread.threadId })
    expect(again.view).toMatchObject({ status: 'awaiting-input', pendingPermissions: [{ recovered: true }] })
    await again.answer('always')
    await again.until(view => view.turns.length === 4)
    expect(textOfTurn(again.view!, 2)).toBe('Allowed: Edit NOTES.md')
    // After the restart the agent asks again, which the earlier answer covers.
    const view = await again.idle()
    expect([view.status, view.recoveredContextMode]).toEqual(['ready', 'replayed'])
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
  await backend.end('SIGKILL')
  backend = await start()
  const { threadId } = thread
  const again = await ThreadClient.open(backend, { cwd: project, threadId })
  const other = await ThreadClient.open(backend, { cwd: project })
  await other.send(`use message_thread ${JSON.stringify({ threadId, text: 'say later' })}`)
  await other.idle()
  await again.until(({ queuedPrompts }) => queuedPrompts.length === 2)
  await again.send('say last', { queuePolicy: 'queue' })
  expect(again.follow()).toMatchObject({ pendingPermissions: [{}], queuedPrompts: [{}, {}, {}] })
  await again.answer()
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
  await backend.end('SIGKILL')
  backend = await start()
  const again = await ThreadClient.open(backend, { cwd: project, threadId })
  const action = { kind: 'steer', id: queuedPromptId! } as const
  await backend.invoke('mutate_ai_session_queue', { threadId, action })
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
  expect((await thread.idle()).promptHistory).toEqual(['plan', 'say shorter'])
})

test('a prompt in place of an answer rejects the request and is handled next', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('edit NOTES.md')
  const { pendingPermissions } = await thread.until(view => view.pendingPermissions.length > 0)
  await thread.send('say last')
  const { requestId } = pendingPermissions[0]!
  const inPlaceOf = [{ requestId, optionId: 'no' }, { requestId: 'answered long ago' }]
  const reply = await thread.send('say first', { queuePolicy: 'steer', inPlaceOf })
  expect(reply.pendingPermissions).toEqual([])
  const { turns } = await thread.idle()
  const said = turns.flatMap(({ role }, at) => (role === 'user' ? textOfTurn(thread.view!, at) : []))
  expect(said).toEqual(['edit NOTES.md', 'say first', 'say last'])
  expect(existsSync(join(project, 'NOTES.md'))).toBe(false)
})

test('a plan from before a restart can be answered by a prompt alone', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project, mode: 'plan' })
  await thread.send('plan')
  await thread.until(view => view.pendingPermissions.length > 0)
  await backend.end('SIGKILL')
  backend = await start()
  const { threadId } = thread
  const again = await ThreadClient.open(backend, { cwd: project, threadId })
  const { requestId } = again.view!.pendingPermissions[0]!
  const answer = { action: 'decline', answers: {}, feedback: 'say shorter' } as const
  await backend.invoke('respond_ai_pending_input', { sessionId: threadId, requestId, ...answer })
  const { promptHistory, turns } = await again.idle()
  expect(turns.flatMap(({ role }, at) => (role === 'user' ? textOfTurn(again.view!, at) : []))).toEqual([
    'plan',
    'say shorter',
  ])
  expect(promptHistory).toEqual(['plan', 'say shorter'])
})

test('an approved plan is stored and ends the plan mode', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project, mode: 'plan' })
  await thread.send('plan')
  const { pendingPermissions } = await thread.until(view => view.pendingPermissions.length > 0)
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
  const { settingsUpdate } = await backend.invoke('prepare_ai_plan_continuation', {
    request: { ...request, configOptions: [] },
  })
  await backend.invoke('update_ai_session_settings', { threadId: thread.threadId, update: settingsUpdate! })
  await thread.answer()
  const view = await thread.idle()
  expect([textOfTurn(view), view.approvedPlan?.planText]).toEqual([
    'Then I begin.',
    expect.stringContaining('Look around'),
  ])
  await thread.send('say next')
  expect((await thread.idle()).mode).toBe('agent')
})

test('a failed command is shown with its output and exit code', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('run')
  const [item] = (await thread.idle()).turns[1]!.items
  expect(item).toMatchObject({ call: { success: false, terminalExitCode: 3, kind: 'execute' } })
  expect(item?.kind === 'tool' && item.call.output).toContain('2 problems')
})

test('attachments and drafts are stored as files and survive a restart', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  const draft = { text: 'half a thought', attachments: [image], document: { type: 'doc' } }
  await backend.invoke('update_ai_session_composer', { threadId, ...draft })
  await thread.send('say thanks', { attachments: [image], displayText: 'Thanks for this' })
  await thread.idle()
  await backend.end('SIGKILL')
  backend = await start()
  const view = (await backend.invoke('get_ai_session_view', { threadId }))!
  const [stored] = view.composer.attachments
  expect(view.composer).toMatchObject({ text: 'half a thought', document: { type: 'doc' } })
  expect([...readFileSync(stored!.path!)]).toEqual([1, 2, 3])
  expect(view.turns[0]!.items[1]).toMatchObject({ attachment: { path: stored!.path, dataBase64: null } })
  expect(textOfTurn(view, 0)).toBe('Thanks for this')
})

test('changed settings apply at once, or with the next turn if the agent is busy', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project, model: 'large' })
  const { threadId } = thread
  const update = (change: object) =>
    backend.invoke('update_ai_session_settings', { threadId, update: change })
  const current = (category: string) =>
    thread.follow().configOptions.find(option => option.category === category)?.currentValue
  await backend.invoke('start_ai_session_runtime', { threadId })
  expect(current('model')).toBe('large')
  await update({ permissionMode: 'fullAccess' })
  expect(current('mode')).toBe('fullAccess')
  await thread.send('long')
  await thread.until(({ status }) => status === 'streaming')
  expect(await update({ model: 'small' })).toMatchObject({
    model: 'large',
    pendingSettings: { model: 'small', appliesAt: 'nextTurn' },
  })
  await thread.send('edit A.md', { queuePolicy: 'interrupt' })
  const view = await thread.idle()
  expect([current('model'), view.model, view.pendingSettings]).toEqual(['small', 'small', null])
  expect(existsSync(join(project, 'A.md'))).toBe(true)

  // Leaving the plan mode restores the previous permission mode.
  await update({ mode: 'plan' })
  expect(current('mode')).toBe('plan')
  await update({ mode: 'agent', permissionMode: null })
  expect(current('mode')).toBe('ask')

  // Revoking full access applies to the running turn; granting it applies to the next one.
  await update({ permissionMode: 'fullAccess' })
  await thread.send('long')
  await thread.until(({ status }) => status === 'streaming')
  await update({ permissionMode: 'ask' })
  await thread.until(() => current('mode') === 'ask')
  expect(await update({ permissionMode: 'fullAccess' })).toMatchObject({
    permissionMode: 'ask',
    pendingSettings: { permissionMode: 'fullAccess' },
  })
  await update({ permissionMode: null })
  await backend.invoke('stop_ai_session_thread', { threadId })
  await thread.idle()

  // A queued prompt starts the next turn, so the changed mode applies to it.
  await thread.send('long')
  await thread.until(({ status }) => status === 'streaming')
  const { queuedPromptId } = await thread.send('say later', { queuePolicy: 'queue', mode: 'agent' })
  await update({ mode: 'plan' })
  const action = { kind: 'steer', id: queuedPromptId! } as const
  await backend.invoke('mutate_ai_session_queue', { threadId, action })
  await thread.until(({ turns }) => turns.at(-2)?.mode === 'plan')
  await thread.idle()
  await thread.send('long')
  await thread.until(({ status }) => status === 'streaming')
  await update({ mode: 'agent' })
  await backend.invoke('stop_ai_session_thread', { threadId })
  await thread.until(({ mode, pendingSettings }) => mode === 'agent' && !pendingSettings)

  await update({ provider: 'small' })
  await thread.send('hello')
  expect(textOfTurn(await thread.idle())).toBe('You said: hello')
})

test('Stop holds back queued prompts until another one is sent, which they precede', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  const stop = async () => {
    await thread.send('long')
    await thread.until(view => textOfTurn(view).length > 5)
    await thread.send('say held', { queuePolicy: 'queue' })
    await backend.invoke('stop_ai_session_thread', { threadId })
  }
  await stop()
  const dispatchError = 'You stopped the agent before it was sent.'
  const stopped = await thread.until(({ status }) => status === 'ready')
  expect(stopped.queuedPrompts).toMatchObject([{ text: 'say held', dispatchError }])
  await thread.send('say after')
  const isAllSaid = (count: number) => (view: AiSessionView) =>
    view.turns.length === count && !view.queuedPrompts.length && view.status === 'ready'
  const said = await thread.until(isAllSaid(6))
  expect([textOfTurn(said, 3), textOfTurn(said, 5)]).toEqual(['held', 'after'])

  // A prompt that comes while the turn is still being stopped starts a new turn.
  await stop()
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
  const stop = () => backend.invoke('stop_ai_session_thread', { threadId, userTurnId })
  await thread.send('long')
  await thread.until(view => textOfTurn(view).length > 5)
  await stop()
  const goal = { threadId, objective, operationId: 'one', initialPrompt: { prompt: objective } }
  expect((await backend.invoke('get_ai_session_view', { threadId }))!.status).toBe('streaming')
  await backend.invoke('start_ai_thread_goal', goal)
  await stop()
  expect(await thread.until(({ status }) => status === 'ready')).toMatchObject({ goal: { status: 'paused' } })
})

test('a turn that was interrupted by a kill can be resumed first, and queued prompts follow', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('long')
  await thread.until(view => textOfTurn(view).includes('Step 1.'))
  await thread.send('say two', { queuePolicy: 'queue' })
  await thread.send('say one', { queuePolicy: 'steer' })
  await backend.end('SIGKILL')
  backend = await start()
  const again = await ThreadClient.open(backend, { cwd: project, threadId: thread.threadId })
  const { nextStep } = again.view!
  await again.send('say on', { nextStepId: nextStep!.id })
  const { turns } = await again.idle()
  const said = turns.flatMap(({ role }, index) => (role === 'user' ? textOfTurn(again.view!, index) : []))
  expect(said).toEqual(['long', 'say on', 'say one', 'say two'])
})

test('clearing a thread starts a new epoch, and a deleted thread is gone', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  await thread.send('long')
  await thread.until(view => textOfTurn(view).length > 5)
  await thread.send('say never', { queuePolicy: 'queue' })
  const [cleared] = await Promise.all([
    backend.invoke('clear_ai_session_thread', { threadId }),
    // This prompt comes while the thread's agent is still being stopped.
    thread.send('say anew'),
    backend.invoke('update_ai_session_composer', { threadId, text: 'And', attachments: [], document: null }),
  ])
  expect(cleared).toMatchObject({ viewEpoch: 1, composer: { text: 'And' } })
  const view = await thread.until(({ status, turns }) => status === 'ready' && turns.length === 2)
  expect([textOfTurn(view), view.queuedPrompts]).toEqual(['anew', []])
  await backend.invoke('set_ai_session_generated_title', { threadId, title: 'My thread' })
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
  const warm = { ...warmup, ...request, prompt: 'say {"a": 1}' }
  expect(await backend.invoke('run_warmable_ephemeral_ai_request', warm)).toBe('{"a": 1}')
  const { id } = await backend.invoke('create_ai_session', { spec })
  await backend.invoke('init_ai_session', { sessionId: id })
  const asked = { ...request, sessionId: id, threadId: 'x', prompt: 'edit SECRET.md' }
  await backend.invoke('send_ai_prompt_and_collect', asked)
  expect(existsSync(join(project, 'SECRET.md'))).toBe(false)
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
  const spec = { ...asked!, threadId: 'x', purpose: 'ephemeral' as const }
  const { id: sessionId } = await backend.invoke('create_ai_session', { spec })
  const request = { sessionId, threadId: 'x', responseSchema: null, ...asked! }
  const raw = await backend.invoke('send_ai_prompt_and_collect', request)
  expect(await backend.invoke('normalize_generated_ai_title', { raw })).toBe('mend the login page')

  const unsent = await ThreadClient.open(backend, { cwd: project })
  const draft = { text: 'half a thought', attachments: [], document: null }
  await backend.invoke('update_ai_session_composer', { threadId: unsent.threadId, ...draft })
  const next = await ThreadClient.open(backend, { cwd: project })
  expect(next.follow().composer.text).toBe('')
  expect(await backend.invoke('list_unsent_ai_prompts', { root: project })).toMatchObject([
    { id: unsent.threadId, text: 'half a thought' },
  ])
})

test('a session without a stored thread reports its events in order', async () => {
  const spec = { agentId: 'scripted', cwd: project, threadId: 'x', label: 'x' }
  const { id: sessionId } = await backend.invoke('create_ai_session', { spec })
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
  const kinds = backend.events.flatMap(({ event, payload }) =>
    event === 'ai-session:event' ? [(payload as { event: { kind: string } }).event.kind] : [],
  )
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
  const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
  const goal = { threadId: thread.threadId, operationId: 'o', objective: 'notes' }
  const initialPrompt = { prompt: 'edit G.md' }
  await backend.invoke('start_ai_thread_goal', { ...goal, initialPrompt })
  await backend.invoke('start_ai_thread_goal', { ...goal, initialPrompt })
  const view = await thread.until(now => now.turns.length > 4)
  expect(textOfTurn(view, 2)).toContain('Go on with your goal')
  await backend.invoke('stop_ai_session_thread', { threadId: thread.threadId })
  const { goal: stopped, turns } = await thread.idle()
  expect(stopped?.status).toBe('paused')
  await new Promise(done => setTimeout(done, 100))
  expect(thread.follow().turns).toHaveLength(turns.length)
})

test('prompts that are queued behind a failed turn wait for the person, who can choose any of them', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  await thread.send('long 300')
  const [first, second] = [await thread.send('say one'), await thread.send('say two', { historyText: 'two' })]
  await backend.invoke('mutate_ai_session_queue', {
    threadId,
    action: { kind: 'edit', id: first.queuedPromptId!, text: 'fail' },
  })
  const failed = await thread.until(({ status }) => status === 'error')
  expect(failed.queuedPrompts).toMatchObject([{ text: 'say two', dispatchError: expect.any(String) }])
  expect(failed.promptHistory).toEqual(['long 300', 'fail', 'two'])
  const key = failed.backendSessionId!
  const event = { kind: 'error', message: 'x' } as const
  expect(await backend.invoke('resolve_ai_runtime_notification', { sessionKey: key, event })).toMatchObject({
    body: 'x',
  })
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
  await thread.until(
    ({ queuedPrompts, status }) =>
      status === 'ready' && queuedPrompts.filter(({ dispatchError }) => dispatchError).length === 2,
  )
  const action = { kind: 'steer', id: queuedPromptId! } as const
  await backend.invoke('mutate_ai_session_queue', { threadId, action })
  const view = await thread.idle()
  expect([view.turns.length, textOfTurn(view)]).toEqual([4, 'first\n\nthen second'])
})

test('a selected worktree is created with the first prompt, and created again if it was deleted', async () => {
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@t', ...args], { cwd: project })
  git('init', '-q')
  git('commit', '-qm', 'first', '--allow-empty')
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  const place = { cwd: project, projectRootPath: project, target: 'newWorktree' } as const
  await backend.invoke('move_ai_session_thread', { ...place, threadId })
  // A thread that is stopped meanwhile is free at once, and the next prompt uses the worktree.
  const made = join(folder, 'made')
  writeFileSync(join(project, '.git/hooks/post-checkout'), `#!/bin/sh\nsleep 2\necho >> ${made}\n`, {
    mode: 0o755,
  })
  await thread.send('say early')
  await thread.until(({ status }) => status === 'submitted')
  await backend.invoke('stop_ai_session_thread', { threadId })
  expect([(await thread.idle()).turns[1]!.stopped, existsSync(made)]).toEqual([true, false])
  await thread.send('picture')
  const { cwd, turns } = await thread.idle()
  expect([cwd === project, existsSync(cwd), readFileSync(made, 'utf8')]).toEqual([false, true, '\n'])
  expect(turns[3]!.items).toMatchObject([
    { call: { images: [{ path: expect.any(String), dataBase64: null }] } },
  ])
  // A thread that is already in a worktree gets another one if the person selects a new one.
  const beside = await ThreadClient.open(backend, { ...place, cwd })
  await backend.invoke('move_ai_session_thread', { ...place, threadId: beside.threadId })
  await beside.send('say there')
  const { cwd: other } = await beside.idle()
  expect([other === cwd, other === project, existsSync(other)]).toEqual([false, false, true])
  rmSync(cwd, { recursive: true })
  const countTold = () =>
    backend.events.filter(
      ({ event, payload }) =>
        event === 'ai-session-view:patch' && JSON.stringify(payload).includes(`"cwd":"${cwd}"`),
    ).length
  const toldBefore = countTold()
  await thread.send('say again')
  const again = await thread.idle()
  expect([again.error, textOfTurn(again), again.cwd, existsSync(cwd)]).toEqual([null, 'again', cwd, true])
  // A page that had found the folder missing is notified.
  expect(countTold()).toBeGreaterThan(toldBefore)
})

test('of two pending edits of a file, the second keeps the first', async () => {
  const notes = join(project, 'NOTES.md')
  writeFileSync(notes, 'old\n')
  const threads = await Promise.all([0, 1].map(() => ThreadClient.open(backend, { cwd: project })))
  await Promise.all(threads.map((thread, at) => thread.send(`edit NOTES.md line ${at}`)))
  await Promise.all(threads.map(thread => thread.until(view => view.pendingPermissions.length > 0)))
  for (const thread of threads) {
    await thread.answer()
    await thread.idle()
  }
  expect(readFileSync(notes, 'utf8').split('\n').toSorted()).toEqual(['', 'line 0', 'line 1', 'old'])
  const fileChanges = threads[1]!.view!.turns.at(-1)!.fileChanges
  expect(fileChanges).toMatchObject({ totalAdditions: 1, totalDeletions: 0 })
})

test('a prompt that is sent while its thread moves to another folder runs there', async () => {
  const other = join(folder, 'other')
  mkdirSync(other)
  const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
  const { threadId } = thread
  const before = { ...thread.follow() }
  const place = { cwd: other, projectRootPath: project, target: 'local' } as const
  // The thread moves while its agent is still starting in the old folder.
  const started = backend.invoke('start_ai_session_runtime', { threadId })
  const chosen = backend.invoke('move_ai_session_thread', { ...place, threadId })
  // Another window may send outdated prompt settings.
  await backend.invoke('broadcast_ai_prompt_state', { payload: before })
  await thread.send('edit NOTES.md moved')
  await Promise.all([started, chosen])
  const { cwd, error } = await thread.idle()
  expect([error, cwd]).toEqual([null, other])
  expect(readFileSync(join(other, 'NOTES.md'), 'utf8')).toBe('moved\n')
})

test('after a merge a thread continues with its work, whatever branch the project has checked out', async () => {
  const git = (...args: string[]) => execFileSync('git', args, { cwd: project })
  git('init', '-q', '-b', 'main')
  git('config', 'user.name', 'T')
  git('config', 'user.email', 't@t')
  git('commit', '-qm', 'first', '--allow-empty')
  const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
  const { threadId } = thread
  const place = { cwd: project, projectRootPath: project, target: 'newWorktree' } as const
  await backend.invoke('move_ai_session_thread', { ...place, threadId })
  await thread.send('edit NOTES.md kept')
  const { cwd: worktreePath } = await thread.idle()
  git('switch', '-qc', 'prices')
  await backend.invoke('merge_git_worktree', {
    projectCwd: project,
    worktreePath,
    targetBranch: 'main',
    message: 'Take the notes',
    autoStageAll: true,
    keepWorktree: false,
  })
  expect(existsSync(worktreePath)).toBe(false)
  await thread.send('say on')
  const { cwd } = await thread.idle()
  expect(readFileSync(join(cwd, 'NOTES.md'), 'utf8')).toBe('kept\n')
})

test('a thread follows its worktree', async () => {
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@t', ...args], { cwd: project })
  git('init', '-q')
  git('commit', '-qm', 'first', '--allow-empty')
  await backend.invoke('add_project', { path: project })
  const [{ id: projectId }] = (await backend.invoke('get_app_state', null)).data.projects as [Project]
  const draft = { title: 'Hours', body: '', status: 'backlog', size: null, parentId: null, attachments: [] }
  const task = await backend.invoke('create_task', { projectId, draft })
  const { worktree } = await backend.invoke('create_task_env', { taskId: task.id })
  const thread = await ThreadClient.open(backend, { cwd: worktree.folder, permissionMode: 'fullAccess' })
  const { threadId } = thread
  const write = async (words: string) => {
    await thread.send(`edit NOTES.md ${words}`)
    const { cwd, error, projectRootPath } = await thread.idle()
    expect([error, readFileSync(join(cwd, 'NOTES.md'), 'utf8')]).toEqual([
      null,
      expect.stringContaining(words),
    ])
    return { cwd, projectRootPath }
  }
  expect(await write('one')).toEqual({ cwd: worktree.path, projectRootPath: project })

  // A worktree that was removed by hand is restored with its commits.
  const removals = [
    () => rmSync(worktree.path, { recursive: true }),
    () => git('worktree', 'remove', worktree.path),
  ]
  for (const removeByHand of removals) {
    git('-C', worktree.path, 'add', '.')
    git('-C', worktree.path, 'commit', '-qm', 'work')
    removeByHand()
    expect((await write('more')).cwd).toBe(worktree.path)
  }
  expect(readFileSync(join(worktree.path, 'NOTES.md'), 'utf8')).toBe('one\nmore\nmore\n')

  const remove = (worktreePath: string) =>
    backend.invoke('delete_git_worktree', { projectCwd: project, worktreePath })
  await remove(worktree.path)
  const own = (await write('three')).cwd
  expect(await backend.invoke('list_git_worktrees', { cwd: project })).toMatchObject([
    { path: own, threadId },
  ])

  // Threads of a task work in the task's worktree.
  await backend.invoke('link_ai_thread_to_task', { taskId: task.id, threadId })
  await remove(own)
  const ofTask = (await write('four')).cwd
  expect(await backend.invoke('resolve_task_env', { taskId: task.id })).toEqual({ cwd: ofTask })

  const moved = join(folder, 'moved')
  renameSync(project, moved)
  await backend.invoke('relocate_project', { projectId, path: moved })
  await thread.until(({ projectRootPath }) => projectRootPath === moved)
  expect(await write('five')).toEqual({ cwd: ofTask, projectRootPath: moved })
  project = moved
  expect(git('-C', ofTask, 'status', '--short').toString()).toBe('?? NOTES.md\n')
})

test('threads of a deleted worktree continue together in a new one, even if they are just starting', async () => {
  execFileSync('git', ['init', '-q'], { cwd: project })
  const author = ['-c', 'user.name=T', '-c', 'user.email=t@t']
  execFileSync('git', [...author, 'commit', '-qm', 'first', '--allow-empty'], { cwd: project })
  const place = { projectRootPath: project, permissionMode: 'fullAccess' }
  const one = await ThreadClient.open(backend, { ...place, cwd: project, target: 'newWorktree' })
  await one.send('say here')
  const { cwd } = await one.idle()
  const other = await ThreadClient.open(backend, { ...place, cwd })
  const deleting = backend.invoke('delete_git_worktree', { projectCwd: project, worktreePath: cwd })
  await Promise.all([one.send('edit A.md'), other.send('edit B.md'), deleting])
  const ends = await Promise.all([one.idle(), other.idle()])
  expect(ends).toMatchObject([
    { cwd, error: null },
    { cwd, error: null },
  ])
  const changed = execFileSync('git', ['status', '--short'], { cwd }).toString()
  expect(changed).toBe('?? A.md\n?? B.md\n')
})

test.each([
  ['free', [], { branch: 'winter', targetBranch: 'next' }, 'winter\n'],
  ['checked out in the project', ['switch', '-q', 'winter'], { targetBranch: 'winter' }, 'winter\n'],
  ['merged', ['merge', '-q', 'winter'], { branch: 'winter', targetBranch: 'next' }, 'winter\nlater\n'],
])('a branch that stays when its worktree is deleted has its thread: %s', async (_, meanwhile, made, log) => {
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@t', ...args], { cwd: project }).toString()
  const commit = (cwd: string, name: string) => git('-C', cwd, 'commit', '-qm', name, '--allow-empty')
  git('init', '-q', '-b', 'next')
  commit(project, 'first')
  const thread = await ThreadClient.open(backend, {
    cwd: project,
    projectRootPath: project,
    target: 'newWorktree',
  })
  await thread.send('say here')
  const { cwd: worktreePath } = await thread.idle()
  git('-C', worktreePath, 'switch', '-qc', 'winter')
  commit(worktreePath, 'winter')
  await backend.invoke('delete_git_worktree', { projectCwd: project, worktreePath })
  if (meanwhile.length) git(...meanwhile)
  if (meanwhile[0] === 'merge') commit(project, 'later')
  await thread.send('say go on')
  const { cwd } = await thread.idle()
  const [worktree] = await backend.invoke('list_git_worktrees', { cwd: project })
  expect(worktree).toMatchObject({ path: cwd, ...made })
  expect(
    git(
      '-C',
      cwd,
      'log',
      '--reverse',
      '--format=%s',
      'HEAD',
      `^${git('rev-list', '--max-parents=0', 'HEAD').trim()}`,
    ),
  ).toBe(log)
})

test.each(['its thread', 'the board'])(
  '%s continues on the branch of a task whose worktree was deleted',
  async who => {
    const git = (...args: string[]) =>
      execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@t', ...args], { cwd: project }).toString()
    git('init', '-q', '-b', 'next')
    git('commit', '-qm', 'first', '--allow-empty')
    await backend.invoke('add_project', { path: project })
    const [{ id: projectId }] = (await backend.invoke('get_app_state', null)).data.projects as [Project]
    const draft = { title: 'Hours', body: '', status: 'backlog', size: null, parentId: null, attachments: [] }
    const { id: taskId } = await backend.invoke('create_task', { projectId, draft })
    const { worktree } = await backend.invoke('create_task_env', { taskId })
    const thread = await ThreadClient.open(backend, { cwd: worktree.folder })
    await backend.invoke('link_ai_thread_to_task', { taskId, threadId: thread.threadId })
    // A branch as created for a pull request.
    git('-C', worktree.path, 'switch', '-qc', 'task/hours')
    git('-C', worktree.path, 'commit', '-qm', 'work', '--allow-empty')
    await backend.invoke('delete_git_worktree', { projectCwd: project, worktreePath: worktree.path })
    let cwd: string
    if (who === 'the board') cwd = (await backend.invoke('create_task_env', { taskId })).worktree.folder
    else {
      await thread.send('say go on')
      cwd = (await thread.idle()).cwd
    }
    expect(await backend.invoke('resolve_task_env', { taskId })).toEqual({ cwd })
    expect(await backend.invoke('list_git_worktrees', { cwd: project })).toMatchObject([
      { path: cwd, branch: 'task/hours', targetBranch: 'next' },
    ])
  },
)

test('a worktree that replaced a deleted one is restored if its folder is removed', async () => {
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@t', ...args], { cwd: project }).toString()
  git('init', '-q', '-b', 'next')
  git('commit', '-qm', 'first', '--allow-empty')
  const place = { cwd: project, projectRootPath: project, target: 'newWorktree' } as const
  const thread = await ThreadClient.open(backend, place)
  expect(await backend.invoke('list_git_worktrees', { cwd: project })).toEqual([])
  await thread.send('say here')
  const { cwd: worktreePath } = await thread.idle()
  await backend.invoke('delete_git_worktree', { projectCwd: project, worktreePath })
  git('worktree', 'add', '-q', '-b', 'winter', worktreePath)
  rmSync(worktreePath, { recursive: true })
  await thread.send('say go on')
  expect((await thread.idle()).cwd).toBe(worktreePath)
  expect(git('-C', worktreePath, 'branch', '--show-current')).toBe('winter\n')
})

test('on a nearly full disk the first prompt creates its worktree once the person accepts that', async () => {
  const author = ['-c', 'user.name=T', '-c', 'user.email=t@t']
  execFileSync('git', ['init', '-q'], { cwd: project })
  execFileSync('git', [...author, 'commit', '-qm', 'first', '--allow-empty'], { cwd: project })
  const limits = { diskSpaceUi: true, diskSpaceHardPercent: 100, diskSpaceHardCapGb: 1e9 }
  await backend.invoke('save_settings', { settings: limits as unknown as AppSettings })
  const place = { cwd: project, projectRootPath: project, target: 'newWorktree' } as const
  const thread = await ThreadClient.open(backend, place)
  await thread.send('say here')
  const refused = await thread.idle()
  expect([refused.cwd, refused.error]).toEqual([project, expect.stringMatching(/^Only .* GB are free/)])
  const spec = { ...place, agentId: 'scripted', label: 'New thread', threadId: thread.threadId }
  await backend.invoke('ensure_ai_session_view', { spec, allowLowDisk: true })
  await thread.send('say here')
  expect((await thread.until(({ status }) => status === 'ready')).cwd).not.toBe(project)
})

test('lists contain only threads with messages', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  expect(await backend.invoke('list_ai_thread_summaries', null)).toEqual([])
  await backend.invoke('detach_ai_session_thread', { threadId })
  expect(await backend.invoke('get_ai_session_view', { threadId })).toBeNull()
  const other = await ThreadClient.open(backend, { cwd: project })
  await other.send('say hello')
  await other.idle()
  await backend.invoke('detach_ai_session_thread', { threadId: other.threadId })
  expect(await backend.invoke('list_ai_session_history', null)).toMatchObject([{ generatedTitle: null }])
})

test('revoked permissions must be asked for again', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
  const { threadId } = thread
  await thread.send('edit NOTES.md freely')
  await thread.idle()
  expect(readFileSync(join(project, 'NOTES.md'), 'utf8')).toBe('freely\n')
  await backend.invoke('update_ai_session_settings', { threadId, update: { permissionMode: null } })
  await thread.send('edit NOTES.md again')
  await thread.until(view => view.pendingPermissions.length > 0)
})

test("an agent can't exceed its limit of tool calls for a prompt", async () => {
  await backend.invoke('save_settings', { settings: { aiMaxTurns: 3 } as AppSettings })
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('tools 3')
  expect(await thread.idle()).toMatchObject({ status: 'ready' })
  await thread.send('tools 300')
  const { error, turns } = await thread.idle()
  expect(error).toContain('as many steps as it may')
  // On a busy machine the agent makes some more calls before it is stopped.
  expect(turns.at(-1)!.items.length).toBeLessThan(100)
})

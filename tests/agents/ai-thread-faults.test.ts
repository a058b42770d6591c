/*
 * Puts threads through agents that crash, hang, flood, leak keys or refuse to end, and checks that
 * the thread reports the fault, keeps what was written and can go on. Each test gets a temporary
 * folder with its own project and its own backend, held in variables that the hooks set and some
 * tests replace. The scene is chosen by the prompt or, for faults at the start, by the agent's id.
 * The shared key is in the environment of each backend, so that tests can search events, messages
 * and stored files for it.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isRunning } from '@system/processes.ts'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { BackendClient } from '../support/backend-client.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { startAgentBackend, textOfTurn, ThreadClient } from '../support/thread-client.ts'

/**
 * Tests look for this exact text, so it must be distinctive enough not to occur by chance.
 */
const KEY = 'sk-very-secret-0123456789'
let folder: string
let project: string
let backend: BackendClient
/**
 * Reads `folder` when called, so it works only after the hook has set it. Within a test the data
 * folder stays the same, which lets a second backend continue with the first one's data. Variables
 * in `env` win over the key.
 */
const start = (env: NodeJS.ProcessEnv = {}) =>
  startAgentBackend(join(folder, 'data'), { SCRIPTED_API_KEY: KEY, ...env })
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-faults-'))
  project = join(folder, 'project')
  mkdirSync(project)
  backend = await start()
})
// Also runs after tests that have ended the backend themselves, so ending it twice has to be
// harmless. The process goes first, so that it can't write into the folder while that is removed.
afterEach(async () => {
  await backend.end('SIGKILL')
  await removeFolder(folder)
})

// Each row has the prompt that selects the fault, the text the agent writes before it, and a part
// of the expected error.
test.each([
  ['crash', 'I fall.', 'Scripted agent ended unexpectedly (exit code 7)'],
  ['fail', 'I try.', 'The model is overloaded'],
  ['broken', 'I stammer.', 'sent a message that could not be read'],
  ['babble', 'blah blah', 'wrote more in one turn than anybody can read'],
  ['stray', 'I answer.', 'answered a question that it was never asked'],
  ['orphan', 'I leave a child.', 'Scripted agent ended unexpectedly (exit code 7)'],
])('%s: the thread says so, keeps what was written, and goes on', async (scene, written, error) => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send(scene)
  const failed = await thread.idle()
  expect([failed.status, failed.error]).toEqual(['error', expect.stringContaining(error)])
  // An error also has to tell the person how to go on, in one of these wordings.
  expect(failed.error).toMatch(/[Ss]end the prompt|Try again|next prompt starts it/)
  expect(textOfTurn(failed)).toContain(written)
  await thread.send('say again')
  const view = await thread.idle()
  expect([view.status, view.error, textOfTurn(view)]).toEqual(['ready', null, 'again'])
  // The error of the thread is cleared by the next good turn, but the failed turn keeps its mark.
  // A good turn has no mark at all, rather than false.
  expect([view.turns[1]!.failed, view.turns[3]!.failed]).toEqual([true, undefined])
  expect(JSON.stringify(backend.events)).not.toContain(KEY)
})

test('a prompt that is queued for a failing turn is held back, and is sent before the next one', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('fail')
  await thread.idle()
  // The thread has already failed here, so neither policy starts a turn: both prompts are queued.
  for (const queuePolicy of ['queue', 'interrupt'] as const)
    expect(await thread.send(`say ${queuePolicy}`, { queuePolicy })).toHaveProperty('queuedPromptId')
  const dispatchError = 'The turn before it failed.'
  expect(thread.follow().queuedPrompts).toMatchObject([{ dispatchError }, { dispatchError }])
  await thread.send('say anew')
  const view = await thread.until(({ queuedPrompts, status }) => !queuedPrompts.length && status === 'ready')
  // The new prompt releases the held ones and goes last. Turns 0 and 1 are the failure, so the
  // prompts are at 2, 4 and 6. The one sent with "interrupt" precedes the one sent with "queue",
  // although it was sent later.
  expect([2, 4, 6].map(at => textOfTurn(view, at))).toEqual(['say interrupt', 'say queue', 'say anew'])
})

test('an agent that hangs is ended when stopped, one that reacts keeps running', async () => {
  const other = await ThreadClient.open(backend, { cwd: project })
  await other.send('long')
  // Some text has to be there first, so that the interruption meets a turn that is really under
  // way.
  await other.until(view => textOfTurn(view).length > 5)
  await other.send('long', { queuePolicy: 'interrupt' })
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('hang')
  await thread.until(view => textOfTurn(view).includes('wait'))
  await backend.invoke('stop_ai_session_thread', { threadId: thread.threadId })
  const view = await thread.idle()
  expect([view.status, view.turns[1]!.stopped]).toEqual(['ready', true])
  await thread.send('say back')
  expect(textOfTurn(await thread.idle())).toBe('back')
  // The other thread is still in its second turn, whose reply is the fourth entry. Ending the
  // hanging agent must not disturb agents of other threads.
  expect(other.follow()).toMatchObject({ status: 'streaming', turns: [{}, {}, {}, { streaming: true }] })
})

test('a write outside the project folder is refused and shown to the person', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('outside')
  const view = await thread.idle()
  expect(existsSync('/etc/orvo-test')).toBe(false)
  const [refused] = view.turns[1]!.items
  // The refusal is recorded as a declined tool call in the reply, so the person sees what the
  // agent tried.
  expect(refused).toMatchObject({ kind: 'tool', call: { success: false, outcome: 'declined' } })
  expect(JSON.stringify(refused)).toContain('outside the folder of this thread')
})

test('an agent without a sign-in reports that until it has one', async () => {
  await backend.end()
  const signIn = join(folder, 'signed-in')
  // Nothing exists at this path yet, so the agent starts without a sign-in. The backend has to be
  // started anew, because it gets its environment only at the start.
  backend = await start({ ORVO_SCRIPTED_SIGN_IN: signIn })
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('say hello')
  // The error begins with a fixed code and the agent's id, followed by further text.
  expect((await thread.idle()).error).toMatch(/^agent-auth-required:scripted:/)
  const probe = await backend.invoke('probe_agent_auth', { agentId: 'scripted' })
  expect(probe).toMatchObject({ status: { kind: 'none' }, methods: [{ id: 'login', kind: 'terminal' }] })
  const login = await backend.invoke('prepare_agent_terminal_login', {
    agentId: 'scripted',
    methodId: 'login',
  })
  expect(login).toMatchObject({ args: ['--login'], env: {} })
  const { label: name, ...command } = login
  const purpose = { kind: 'agentLogin' as const, agentId: 'scripted', methodId: 'login' }
  // The fields of the login are spread after the empty command, so a command among them wins. The
  // purpose ties the pane to this login, whose outcome is expected as an event.
  const binding = { kind: 'customScript' as const, name, command: '', ...command, purpose }
  await backend.invoke('ensure_terminal_pane', { request: { paneId: 'p', binding } })
  await backend.invoke('start_terminal_panes', { paneIds: ['p'] })
  // Changes without a login result are skipped, since they don't say that the login has ended.
  const done = await backend.event('agent-auth:changed', ({ loginResult }) => !!loginResult)
  expect(done).toMatchObject({ loginResult: 'succeeded', status: { kind: 'agent' } })
  // The same thread works now, with no restart of the backend in between.
  await thread.send('say hello')
  expect(textOfTurn(await thread.idle())).toBe('hello')
})

test("a disabled agent isn't started", async () => {
  const thread = await ThreadClient.open(backend, { agentId: 'gemini', cwd: project })
  await thread.send('say hello')
  // The prompt is accepted, and the reason appears as the thread's error with a code in front.
  expect((await thread.idle()).error).toMatch(/^agent-unavailable:not-enabled:Agent "Gemini CLI"/)
})

test('a flood of output reaches the page in few patches, and the backend stays responsive', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('flood 20000')
  // The condition holds until the closing "end" has arrived, so the delay is taken while the flood
  // is still being processed.
  const delay = await backend.usualDelay(() => !textOfTurn(thread.follow()).endsWith('end'))
  const view = await thread.idle()
  expect(textOfTurn(view)).toMatch(/word 0 .* word 19999 end$/)
  // With 20000 words and fewer than 2000 events, an event has to carry more than ten words on
  // average. One event for each word would fail here.
  expect(backend.events.length).toBeLessThan(2000)
  // A generous limit; the benchmark has the exact value.
  expect(delay).toBeLessThan(200)
})

test("an agent that can't start reports why", async () => {
  const thread = await ThreadClient.open(backend, { agentId: 'lame', cwd: project })
  await thread.send('hello')
  const { error } = await thread.idle()
  // The report includes the exit code and the agent's own last words, with the key in them masked.
  expect(error).toContain(
    'lame could not be started: it ended unexpectedly (exit code 3). It said: "Error: no engine, key •••"',
  )
})

test("an agent that doesn't respond can be stopped while it starts", async () => {
  const thread = await ThreadClient.open(backend, { agentId: 'mute', cwd: project })
  await thread.send('hello')
  await backend.invoke('stop_ai_session_thread', { threadId: thread.threadId })
  // Stopping is no fault: the error stays null, and the reply is marked as stopped although the
  // agent never wrote anything.
  expect(await thread.idle()).toMatchObject({ status: 'ready', error: null, turns: [{}, { stopped: true }] })
})

test("an agent that is stopped while it starts isn't reported as failed", async () => {
  const { threadId } = await ThreadClient.open(backend, { agentId: 'mute', cwd: project })
  // Deliberately not awaited yet, so that the close arrives while the start is still in progress.
  // The start must then resolve normally and not reject.
  const started = backend.invoke('start_ai_session_runtime', { threadId })
  await backend.invoke('close_ai_session_thread', { threadId })
  expect(await started).toMatchObject({ status: 'ready', error: null })
})

test("an agent's keys aren't stored in the database", async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('fail')
  await thread.idle()
  // The backend is ended before the search, so that its files no longer change while they are
  // read.
  await backend.end()
  const data = join(folder, 'data')
  const files = readdirSync(data, { withFileTypes: true }).filter(file => file.isFile())
  // Without this check, an empty or moved data folder would let the search pass without looking at
  // anything.
  expect(files.length).toBeGreaterThan(0)
  expect(files.filter(({ name }) => readFileSync(join(data, name)).includes(KEY))).toEqual([])
})

test("a key in a file is kept when an agent writes the file, and is hidden in the agent's messages", async () => {
  const lines = `MY_API_KEY=${KEY}\nGIT_AUTHOR_NAME=Jane Developer\n`
  writeFileSync(join(project, '.env'), lines)
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('keys')
  const { turns } = await thread.idle()
  expect(textOfTurn(thread.view!)).toBe('It is ••• indeed.')
  // Searching for the first nine characters also finds a key that was masked or cut only in part.
  expect(JSON.stringify(turns[1]!.items)).not.toContain(KEY.slice(0, 9))
  // Masking applies to what is shown, not to what is written: the file must keep the real key, or
  // the agent's edit would destroy it.
  expect(readFileSync(join(project, '.env'), 'utf8')).toBe(`${lines}MORE=1\n`)
})

test("an invalid plan, a late message and a huge title don't break the thread", async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('careless')
  // Both entries of the invalid plan are kept and count as pending.
  expect(await thread.idle()).toMatchObject({
    status: 'ready',
    planEntries: [{ content: 'Think', status: 'pending' }, { status: 'pending' }],
  })
  await thread.send('late')
  await thread.until(view => textOfTurn(view).endsWith('Too late.'))
  await thread.send('say again', { queuePolicy: 'interrupt' })
  const view = await thread.idle()
  expect(textOfTurn(view)).toBe('again')
  // Text that arrives after its turn has ended must not leave any turn marked as streaming.
  expect(JSON.stringify(view.turns)).not.toContain('"streaming":true')
  await thread.send('shout')
  const shouted = await thread.idle()
  expect([shouted.status, textOfTurn(shouted)]).toEqual(['ready', 'Heard?'])
  // The view is limited in size, so a huge title can't be passed on in full.
  expect(JSON.stringify(shouted).length).toBeLessThan(200_000)
})

test('a stopped turn is shown as stopped, and a rejected call as rejected', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('tidy')
  await thread.until(view => textOfTurn(view).includes('tidy up'))
  await backend.invoke('stop_ai_session_thread', { threadId: thread.threadId })
  expect((await thread.idle()).turns[1]!.stopped).toBe(true)
  await thread.send('edit NOTES.md')
  await thread.answer('no')
  // Turn 3 is the reply to the second prompt. Other items are dropped, and the last call is the
  // one that was rejected.
  const calls = (await thread.idle()).turns[3]!.items.flatMap(item =>
    item.kind === 'tool' ? [item.call] : [],
  )
  expect(calls.at(-1)).toMatchObject({ success: false, outcome: 'declined' })
})

test.each(['SIGTERM', 'SIGKILL'] as const)(
  'an agent that refuses to end, and its children, are killed when the backend ends by %s',
  async signal => {
    const thread = await ThreadClient.open(backend, { cwd: project })
    await thread.send('stubborn')
    // The agent replies with process ids separated by spaces, its children's included.
    const pids = textOfTurn(await thread.idle())
      .split(' ')
      .map(Number)
    const living = () => pids.filter(isRunning)
    // All of them have to be running first, as an empty list at the end would otherwise prove
    // nothing.
    expect(living()).toEqual(pids)
    await backend.end(signal)
    // A backend that was killed can't clean up, so the next one has to find and end the leftover
    // processes. After SIGTERM none is started, and the ending backend has to do it itself.
    if (signal === 'SIGKILL') backend = await start()
    if (signal === 'SIGKILL') await backend.invoke('get_available_agents', null)
    // Processes take a moment to disappear, so the check is repeated until none is left or the
    // time is up.
    await expect.poll(living).toEqual([])
  },
)

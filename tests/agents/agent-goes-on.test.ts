/*
 * Checks the turns that an agent begins without a prompt, after a command that it left running has
 * ended. Most tests call `wake`, which ends that command by writing the file `go`, and then wait
 * for a turn with `initiatedBy: 'agent'`. They look at its changes, its end by a stop, a steering
 * prompt, a spent budget or a restart, and at the prompts that wait meanwhile. The last tests
 * follow the `done` events of the backend to see which ends are told to the person.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import type { BackendEvents } from '@shared/contract/index.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { expect, test } from 'vitest'
import { backend, project, restart } from '../support/agent-project.ts'
import { textOfTurn, ThreadClient } from '../support/thread-client.ts'

/** Lets the agent leave a command running, and ends the command. `before` is done while it runs. */
async function wake(
  thread: ThreadClient,
  order: string,
  before?: (view: AiSessionView) => unknown,
): Promise<void> {
  await thread.send(`wake ${order}`)
  await before?.(await thread.until(view => view.status === 'ready' && textOfTurn(view).includes('I wait')))
  writeFileSync(join(project, 'go'), '')
}

/** The list of changed files may be added to a turn after its end. */
const hasFileList = ({ turns }: AiSessionView) => !!turns.at(-1)!.fileChanges

test('an agent that goes on by itself works in a turn of its own, which can be undone', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  let taskId: string | undefined
  // The id is read while the command still runs, and is compared later with `wokenBy`.
  await wake(thread, 'edit NOTES.md built', async () => {
    const { backgroundTasks } = await thread.until(view => view.backgroundTasks.length > 0)
    taskId = backgroundTasks[0]!.id
  })
  // This thread has no full access, so the agent's own turn asks before it edits, just as a
  // prompted one does.
  const asking = await thread.until(view => view.pendingPermissions.length > 0)
  expect(asking.status).toBe('awaiting-input')
  await thread.answer()
  await thread.idle()
  const { turns, unreadBadge } = await thread.until(hasFileList)
  expect(turns).toHaveLength(3)
  expect(textOfTurn(thread.view!, 1)).toBe('I wait for the build.')
  const own = turns[2]!
  expect(own).toMatchObject({ role: 'assistant', initiatedBy: 'agent', wokenBy: taskId, streaming: false })
  expect(own.items.map(({ kind }) => kind)).toEqual(['reasoning', 'tool', 'tool', 'text', 'plan-snapshot'])
  expect(own.fileChanges).toMatchObject({ fileList: [{ kind: 'created', additions: 1 }] })
  expect(own.completionStats).toBeDefined()
  expect(unreadBadge).toBe('completion')
  expect(readFileSync(join(project, 'NOTES.md'), 'utf8')).toBe('built\n')
  // The turn created the file, so undoing it removes the file instead of restoring an older text.
  await backend.invoke('revert_turn_files', { threadId: thread.threadId, turnId: own.id } as never)
  expect(existsSync(join(project, 'NOTES.md'))).toBe(false)
})

test('an agent that waits for its build goes on when that has ended, although its server still runs', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
  // The first command is a server that doesn't end, the second runs until `go` exists, and the
  // third prompt makes the agent say that it waits.
  for (const prompt of ['serve', `serve until [ -e "${project}/go" ]; do sleep 0.05; done`, 'say WAITING']) {
    await thread.send(prompt)
    await thread.idle()
  }
  await thread.until(view => view.backgroundTasks.length === 2)
  writeFileSync(join(project, 'go'), '')
  // Three prompts with their answers make 6 turns, so 8 are reached only by turns that this test
  // didn't prompt.
  await thread.until(({ turns }) => turns.length === 8)
  const { backgroundTasks } = await thread.idle()
  expect(backgroundTasks.filter(({ state }) => state === 'running')).toHaveLength(1)
  // A backend that is killed would leave the server running.
  await backend.end()
})

test('an archived thread comes back when its agent goes on by itself', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  // The thread is archived while the command runs, so only the agent's own turn can bring it back.
  await wake(thread, 'say Built.', () =>
    backend.invoke('set_ai_session_archived', { threadId, archived: true }),
  )
  await thread.until(({ turns }) => turns.length === 3)
  expect(await thread.idle()).toMatchObject({ archived: false, unreadBadge: 'completion' })
})

test('an agent whose budget is spent does not go on by itself', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
  await thread.send('edit NOTES.md')
  await thread.idle()
  // The budget is saved after both prompts were taken, so the agent's own turn is the first to
  // meet it.
  await wake(thread, 'long', async () => {
    const settings = (await backend.invoke('get_settings', null)) as AppSettings
    const budget = { aiUsageDailyBudgets: { scripted: 0.01 }, aiUsageBudgetAction: 'block' }
    await backend.invoke('save_settings', { settings: { ...settings, ...budget } as AppSettings })
  })
  const { error } = await thread.until(({ status }) => status === 'error')
  expect(error).toContain('budget')
})

/**
 * Both parts are needed: the last turn is the agent's own, and its text has reached "Step 3", so
 * it is in the middle of its work.
 */
const isGoingOn = (view: AiSessionView) =>
  view.turns.at(-1)!.initiatedBy === 'agent' && textOfTurn(view).includes('Step 3')

test('work that an agent began by itself can be stopped, and a prompt waits for its end', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await wake(thread, 'long')
  expect((await thread.until(isGoingOn)).status).toBe('streaming')
  await thread.send('say first')
  expect(thread.follow().queuedPrompts).toHaveLength(1)
  await backend.invoke('stop_ai_session_thread', { threadId: thread.threadId })
  // The last turn is still the stopped one, so stopping doesn't send the prompt that waits. It
  // goes out with the next prompt, and ahead of it.
  const stopped = await thread.until(({ status }) => status === 'ready')
  expect(stopped.turns.at(-1)).toMatchObject({ initiatedBy: 'agent', stopped: true, streaming: false })
  await thread.send('say second')
  const { turns } = await thread.idle()
  // `flatMap` keeps the index in the full list, which `textOfTurn` needs. Filtering first would
  // shift it.
  expect(
    turns.flatMap((turn, index) => (turn.role === 'user' ? [textOfTurn(thread.view!, index)] : [])),
  ).toEqual(['wake long', 'say first', 'say second'])
})

test('an agent that ignores "Stop" while it goes on by itself is ended, and its changes are in that turn', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await wake(thread, 'ignore')
  const file = join(project, 'LINES.md')
  // Once the file exists, the agent is at work and there is something for the stop to interrupt.
  await expect.poll(() => existsSync(file)).toBe(true)
  await thread.until(({ turns }) => turns.at(-1)!.initiatedBy === 'agent')
  await backend.invoke('stop_ai_session_thread', { threadId: thread.threadId })
  await thread.idle()
  const { turns } = await thread.until(hasFileList)
  const written = readFileSync(file, 'utf8')
  expect(turns.at(-1)).toMatchObject({ stopped: true, fileChanges: { fileList: [{ path: file }] } })
  // The agent would write its next line within this time.
  await new Promise(done => setTimeout(done, 1000))
  // Both values were taken before the pause. An agent that outlived the stop would show as a
  // longer file or as a further turn.
  expect([thread.follow().turns.length, readFileSync(file, 'utf8')]).toEqual([turns.length, written])
})

test('a stopped agent that goes on by itself changes nothing until the person agrees', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
  // No turn runs at this moment, but the stop still holds for the turn that the agent begins
  // later.
  await wake(thread, 'edit NOTES.md built', () =>
    backend.invoke('stop_ai_session_thread', { threadId: thread.threadId }),
  )
  const { nextStep, turns } = await thread.until(view => view.turns.length === 3 && view.status === 'ready')
  expect(turns[2]).toMatchObject({ initiatedBy: 'agent', stopped: true })
  // Despite the full access, no file was written. The person is offered one action instead.
  expect([nextStep?.actions?.length, existsSync(join(project, 'NOTES.md'))]).toEqual([1, false])
  // The agent has its full access again.
  await thread.send('edit NOTES.md later')
  expect((await thread.idle()).pendingPermissions).toEqual([])
  expect(readFileSync(join(project, 'NOTES.md'), 'utf8')).toBe('later\n')
})

test('a steering prompt interrupts what an agent does by itself', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await wake(thread, 'long')
  await thread.until(isGoingOn)
  await thread.send('say now', { queuePolicy: 'interrupt' })
  const { turns } = await thread.idle()
  // The prompt and its answer are the last two turns, so the interrupted one is third from the
  // end.
  expect(turns.at(-3)).toMatchObject({ initiatedBy: 'agent', steered: true })
  expect(textOfTurn(thread.view!)).toBe('now')
})

test('work that an agent began by itself is shown as interrupted after a restart', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await wake(thread, 'long')
  await thread.until(isGoingOn)
  await restart()
  // The restart replaces the backend, so a new client has to open the same thread.
  const again = await ThreadClient.open(backend, { cwd: project, threadId: thread.threadId })
  const { turns, unreadBadge } = await again.idle()
  expect(turns.at(-1)).toMatchObject({ initiatedBy: 'agent', stoppedByClosing: true, streaming: false })
  expect(unreadBadge).toBe('completion')
})

/** Lists the events with which turns have ended. */
const listEnds = () =>
  backend.events.flatMap(({ event, payload }) => {
    // The type holds only for `ai-session:event`. `told.event` is read after the name is checked,
    // and other events add an empty list.
    const told = payload as BackendEvents['ai-session:event']
    return event === 'ai-session:event' && told.event.kind === 'done' ? told : []
  })
// The last value is the text of the notification. Null stands for none, as the agent goes on with
// its goal by itself after that turn.
test.each([
  ['nothing after a turn with which it goes on', 'edit NOTES.md', null],
  ['when it needs the person', 'say GOAL BLOCKED: Which key?', 'Needs you for its goal: Which key?'],
])('an agent that works on a goal tells %s', async (_, prompt, body) => {
  const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
  const goal = { threadId: thread.threadId, operationId: 'a', objective: 'All', initialPrompt: { prompt } }
  await backend.invoke('start_ai_thread_goal', goal)
  // The condition ignores the view and looks at the events that have come in.
  await thread.until(() => listEnds().length > 0)
  const told = await backend.invoke('resolve_ai_runtime_notification', listEnds()[0]!)
  // Without `?? null`, a missing notification would be undefined and differ from the expected
  // null.
  expect(told?.body ?? null).toEqual(body)
})
test('an agent tells that it has finished only after the last prompt that waited', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('long 20')
  // The agent is still busy with the first prompt, so this one waits. Its question appears only
  // after the first turn has ended, so `listEnds` has an entry by then.
  await thread.send('ask')
  const { pendingQuestions } = await thread.until(view => view.pendingQuestions.length > 0)
  const [end] = listEnds()
  expect(await backend.invoke('resolve_ai_runtime_notification', end!)).toBeNull()
  const { requestId } = pendingQuestions[0]!
  const answer = { sessionId: thread.threadId, requestId, action: 'decline', answers: {} } as const
  // Declining lets the second turn end. Nothing waits behind it, so this end is told.
  await backend.invoke('respond_ai_pending_input', answer)
  await thread.until(() => listEnds().length > 1)
  expect(await backend.invoke('resolve_ai_runtime_notification', listEnds()[1]!)).not.toBeNull()
})

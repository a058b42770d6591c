/*
 * Checks what a client sees of a thread and how several prompts or agents get along. The first
 * tests compare the client's patched view with the backend's, then come permissions, the prompt
 * queue with its edits, and steering. The last one lets four agents change files in a git
 * repository and undoes their changes one by one. Most tests keep a turn busy with `long` or
 * `tools`, act on the thread meanwhile and judge the outcome by the order of the person's turns.
 * Waiting for visible output before acting is essential, as the agent runs at the same time as the
 * test.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { UNSAVED } from '@shared/ai/held-prompts.ts'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import type { QueueAction } from '@shared/contract/ai.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { backend, project } from '../support/agent-project.ts'
import { textOfTurn, ThreadClient } from '../support/thread-client.ts'

/**
 * Lists the prompts that were really sent, in order. A prompt that was lost, sent twice or sent
 * too early changes this list. The index is taken before filtering because `textOfTurn` needs the
 * position in the whole view.
 */
const userTexts = (view: AiSessionView) =>
  view.turns.flatMap((turn, index) => (turn.role === 'user' ? [textOfTurn(view, index)] : []))

// The second value is the answer that allows the edit, which differs between the two agents.
test.each([
  ['scripted', 'yes'],
  ['small', 'go'],
])('the page holds the view of a thread with the %s agent at every revision', async (agentId, allow) => {
  const thread = await ThreadClient.open(backend, { agentId, cwd: project })
  // The client chooses the ids itself, and the backend must keep them, as the comparison at the
  // end shows.
  const turnIds = { userTurnId: 'msg-user0001', assistantTurnId: 'msg-agent001' }
  await thread.send('edit NOTES.md one line', { turnIds })
  let answered = false
  let compared = 0
  // Fetches the view again and again without a pause to catch as many intermediate states as
  // possible. Each is compared with what the client had built from its events at the same
  // revision.
  for (;;) {
    const whole = await backend.invoke('get_ai_session_view', { threadId: thread.threadId })
    expect(thread.heldAt(whole!)).toEqual(whole)
    compared++
    if (whole!.status === 'ready') break
    // The question can still be in the view after it was answered. The flag keeps the test from
    // answering it twice.
    if (!whole!.pendingPermissions.length || answered) continue
    answered = true
    await thread.answer(allow)
  }
  // Guards against a loop that saw nothing but the finished thread, which would say little about
  // the patches.
  expect(compared).toBeGreaterThan(1)
  expect(readFileSync(join(project, 'NOTES.md'), 'utf8')).toBe('one line\n')
  const { turns } = thread.follow()
  expect(turns.map(({ id }) => id)).toEqual(['msg-user0001', 'msg-agent001'])
  expect(turns[1]!.fileChanges).toMatchObject({ fileList: [{ kind: 'created', additions: 1 }] })
})

test('a client that opens a busy thread gets all of it before the first patch', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('long')
  await thread.until(view => textOfTurn(view).length > 20)
  const show = (threadIds: string[]) =>
    backend.invoke('set_ai_session_interest', { threadIds, resyncThreadIds: [] })
  // Withdraws the interest and then declares it again, so the client counts as one that opens the
  // thread while it is busy. No resync is requested explicitly.
  await show([])
  const before = backend.events.length
  await show([thread.threadId])
  const told = backend.events.slice(before).map(({ event }) => event)
  // A patch is useless without the view it is based on, so the first view event has to be the
  // complete one. There is no wait here, which means that it must have arrived by the time the
  // call returns.
  expect(told.find(event => event.startsWith('ai-session-view:'))).toBe('ai-session-view:changed')
})

test('an agent without a full access mode runs without questions if the person granted full access', async () => {
  const thread = await ThreadClient.open(backend, {
    cwd: project,
    agentId: 'small',
    permissionMode: 'fullAccess',
  })
  // The test never answers a question. If the agent's request were passed on to the person, the
  // thread wouldn't become idle and the file would be missing.
  await thread.send('edit free.md by itself')
  await thread.idle()
  expect(readFileSync(join(project, 'free.md'), 'utf8')).toBe('by itself\n')
})

test('after full access is withdrawn within a turn, Orvo asks at once, and shows that the agent may follow later', async () => {
  const thread = await ThreadClient.open(backend, {
    cwd: project,
    agentId: 'small',
    permissionMode: 'fullAccess',
  })
  const { threadId } = thread
  await thread.send('later asked.md words')
  await thread.until(({ status }) => status === 'streaming')
  const update = { permissionMode: null }
  // The reply still names full access as the current mode, since this agent may follow only with
  // the next turn. The question answered below shows that the withdrawal counts before that.
  expect(await backend.invoke('update_ai_session_settings', { threadId, update })).toMatchObject({
    permissionMode: 'fullAccess',
    pendingSettings: { permissionMode: null, appliesAt: 'nextTurn' },
  })
  // Comes after the reply to the change, so that the agent's edit falls into the time after the
  // withdrawal.
  writeFileSync(join(project, 'go'), '')
  await thread.answer('no')
  // Once the turn is over, the withdrawn mode is no longer pending but in force.
  await thread.until(({ permissionMode, pendingSettings }) => !permissionMode && !pendingSettings)
  expect(existsSync(join(project, 'asked.md'))).toBe(false)
})

test.each(['scripted', 'small'])(
  'queued prompts of the %s agent can be sent first, edited, removed and restored, and each runs once',
  async agentId => {
    const thread = await ThreadClient.open(backend, { agentId, cwd: project })
    const { threadId } = thread
    await thread.send('long')
    // The turn has to be running already, or the first `say` might be sent at once instead of
    // being queued.
    await thread.until(view => textOfTurn(view).length > 20)
    const ids: string[] = []
    for (const word of ['one', 'two', 'three']) {
      const reply = await thread.send(`say ${word}`, { queuePolicy: 'queue' })
      expect(reply.delivery).toBe('queued')
      ids.push(reply.queuedPromptId!)
    }
    await backend.invoke('mutate_ai_session_queue', {
      threadId,
      action: { kind: 'edit', id: ids[1]!, text: 'say second' },
    })
    // The order matters, as a prompt can be restored only after its removal. It must get its old
    // place back, ahead of the second one.
    for (const kind of ['remove', 'restore'] as const)
      await backend.invoke('mutate_ai_session_queue', { threadId, action: { kind, id: ids[0]! } })
    // The running turn never ends on its own.
    await backend.invoke('mutate_ai_session_queue', { threadId, action: { kind: 'steer', id: ids[2]! } })
    const view = await thread.idle()
    // The queue was one, two, three. Steering moves three to the front, the restored one keeps its
    // place before two, and two is sent with its edited text `say second`.
    expect(userTexts(view)).toEqual(['long', 'say three', 'say one', 'say second'])
    expect(textOfTurn(view)).toContain('second')
    // The prompt has already run, so an edit must be refused instead of being silently lost.
    const late = { kind: 'edit', id: ids[1]!, text: 'x' } as const
    await expect(backend.invoke('mutate_ai_session_queue', { threadId, action: late })).rejects.toThrow(
      'already sent',
    )
  },
)

test('a queued prompt that is being edited waits with those behind it, and is sent as saved', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  const change = (action: QueueAction) => backend.invoke('mutate_ai_session_queue', { threadId, action })
  // Ends by itself, which makes the queue move on while the first prompt is still being edited.
  await thread.send('long 100')
  const [first, second] = [
    (await thread.send('say first', { queuePolicy: 'queue' })).queuedPromptId!,
    (await thread.send('say second', { queuePolicy: 'queue' })).queuedPromptId!,
  ]
  // A string is the unsaved text of an edit in progress, and null ends the edit without saving. An
  // empty string still counts as editing.
  const correct = (id: string, correction: string | null) =>
    backend.invoke('correct_queued_ai_prompt', { threadId, id, correction })
  await correct(first, 'half a sen')
  // The queue may be empty in some views, hence the optional access. The reason is compared with
  // the shared constant, because prompts can also be held back for other reasons.
  const isHeld = ({ queuedPrompts }: AiSessionView) => queuedPrompts[0]?.dispatchError === UNSAVED
  const held = await thread.until(isHeld)
  // The second prompt isn't being edited itself, but it has to wait too, or it would overtake the
  // first.
  expect(held.queuedPrompts).toMatchObject([{ correction: 'half a sen' }, { dispatchError: UNSAVED }])
  // Sending it now would use a text that the person is about to replace.
  await expect(change({ kind: 'steer', id: first })).rejects.toThrow('being changed')
  // A new prompt doesn't wait for the one that is being edited.
  await thread.send('say now')
  await thread.until(view => textOfTurn(view) === 'now' && view.status === 'ready')
  // Saving ends the edit and releases both prompts, without a separate command to send them.
  await change({ kind: 'edit', id: first, text: 'say a sentence' })
  expect(userTexts(await thread.idle())).toEqual(['long 100', 'say now', 'say a sentence', 'say second'])
  await expect(correct(second, 'late')).rejects.toThrow('already sent')

  await thread.send('long 100')
  const { queuedPromptId } = await thread.send('say third', { queuePolicy: 'queue' })
  // The person has deleted the whole text but not saved yet. The prompt must be held back although
  // the correction is empty, so the code has to test for null and not for an empty value.
  await correct(queuedPromptId!, '')
  await thread.until(isHeld)
  // Abandons the edit. The prompt is then sent with the text it was queued with.
  await correct(queuedPromptId!, null)
  expect(userTexts(await thread.idle()).at(-1)).toBe('say third')

  // A prompt that is removed while being edited isn't held back after it was restored.
  await thread.send('long 100')
  const emptied = (await thread.send('say fourth', { queuePolicy: 'queue' })).queuedPromptId!
  await correct(emptied, '')
  // Removing the prompt also drops the unsaved correction, so the restored prompt goes out with
  // its original text.
  for (const kind of ['remove', 'restore'] as const) await change({ kind, id: emptied })
  expect(userTexts(await thread.idle()).at(-1)).toBe('say fourth')
})

test('a steering prompt runs after the current step, an interrupting one at once', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  // Has far more steps than can run before the steering prompt arrives, so a low number of items
  // shows that the turn was cut short.
  await thread.send('tools 2000')
  await thread.until(view => view.turns[1]!.items.length > 2)
  expect(await thread.send('say steered', { queuePolicy: 'steer' })).toMatchObject({ delivery: 'steered' })
  const steered = await thread.idle()
  expect(userTexts(steered)).toEqual(['tools 2000', 'say steered'])
  // Skips the first prompt: `cut` is the agent's shortened answer and `steering` the prompt that
  // shortened it.
  const [, cut, steering] = steered.turns
  // A steered turn ends early but isn't marked as stopped, which sets it apart from one that the
  // person stopped.
  expect([cut!.items.length < 1000, cut!.stopped, steering!.queueKind]).toEqual([true, undefined, 'steer'])
  // The agent may have started the next step before it received the prompt.
  expect(cut!.items.slice(0, -1).every(item => item.kind === 'tool' && item.call.success)).toBe(true)

  await thread.send('long 100')
  await thread.until(view => textOfTurn(view).length > 20)
  for (const prompt of ['tools 3', 'say both']) await thread.send(prompt, { queuePolicy: 'steer' })
  const both = await thread.idle()
  // Both prompts arrived during the same turn, so they are joined by a blank line and answered in
  // one turn of 4 items.
  expect([userTexts(both).at(-1), both.turns.at(-1)!.items.length]).toEqual(['tools 3\n\nsay both', 4])

  await thread.send('long')
  await thread.until(view => textOfTurn(view).length > 20)
  // `long` doesn't end by itself, so the thread can become idle only because this prompt
  // interrupts it.
  await thread.send('say now', { queuePolicy: 'interrupt' })
  expect(textOfTurn(await thread.idle())).toContain('now')
})

/**
 * Sets a name and an address for each call, so that the commit also works on a machine without a
 * git configuration.
 */
const git = (...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@t', ...args], {
    cwd: project,
    encoding: 'utf8',
  })

test('four agents work in one project, one of them in a worktree, and the changes of one are undone', async () => {
  // Has to be committed before the worktree is created, because a worktree contains only committed
  // files. The fourth agent then finds the same `b.md` as the second.
  writeFileSync(join(project, 'b.md'), 'before\n')
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'first')
  const open = (agentId: string, target: 'local' | 'newWorktree' = 'local') =>
    ThreadClient.open(backend, { agentId, cwd: project, target })
  const [a, b, c, d] = await Promise.all([
    open('scripted'),
    open('scripted'),
    open('small'),
    open('scripted', 'newWorktree'),
  ])
  // The letters of `abcb` assign the files: agents 0, 1 and 2 get a.md, b.md and c.md, and agent 3
  // gets b.md again, but in its own worktree. All of them run at the same time.
  await Promise.all([a!, b!, c!, d!].map((thread, i) => thread.send(`edit ${'abcb'[i]}.md from ${i}`)))
  await Promise.all([a!.answer(), b!.answer(), c!.answer('go'), d!.answer()])
  const views = await Promise.all([a!, b!, c!, d!].map(thread => thread.idle()))
  const read = (name: string, root = project) => readFileSync(join(root, name), 'utf8')
  // An edit appends to an existing file, so b.md keeps its first line. The line from agent 3 must
  // not appear here.
  expect([read('a.md'), read('b.md'), read('c.md')]).toEqual(['from 0\n', 'before\nfrom 1\n', 'from 2\n'])
  const worktree = views[3]!.cwd
  expect(read('b.md', worktree)).toBe('before\nfrom 3\n')
  expect(await backend.invoke('list_git_worktrees', { cwd: project })).toMatchObject([
    { path: worktree, dirty: true, awaitingName: true, threadId: d!.threadId },
  ])

  // The files belong to the agent's answer, which is turn 1, and not to the prompt.
  const revert = (thread: ThreadClient) =>
    backend.invoke('revert_turn_files', {
      cwd: project,
      threadId: thread.threadId,
      turnId: thread.follow().turns[1]!.id,
    })
  // Undoes a single turn. The files of the other agents must stay as they are, including the b.md
  // in the worktree.
  await revert(b!)
  expect([read('a.md'), read('b.md'), read('c.md')]).toEqual(['from 0\n', 'before\n', 'from 2\n'])
  expect(read('b.md', worktree)).toBe('before\nfrom 3\n')
  expect((await b!.until(view => view.turns[1]!.fileChanges!.reverted === true)).status).toBe('ready')

  writeFileSync(join(project, 'a.md'), 'from 0\nand by hand\n')
  // The file was changed by hand after the turn, so it is reported as unclear and left alone.
  // Before the turn there was no a.md, which fits the `oldText` of null.
  expect((await revert(a!)).unclear).toMatchObject([{ path: join(project, 'a.md'), oldText: null }])
  expect(read('a.md')).toBe('from 0\nand by hand\n')
  // The turn had created c.md, so undoing it means deleting the file and not emptying it.
  await revert(c!)
  expect(existsSync(join(project, 'c.md'))).toBe(false)

  const settings = { gitArchiveThreadsOnEnvRemoval: true } as AppSettings
  await backend.invoke('save_settings', { settings })
  // The worktree still has uncommitted changes, and it is removed nevertheless, together with its
  // branch.
  expect(
    await backend.invoke('delete_git_worktree', { projectCwd: project, worktreePath: worktree }),
  ).toMatchObject({
    worktrees: [],
  })
  expect([existsSync(worktree), git('branch', '--list', 'velmora/*')]).toEqual([false, ''])
  const archived = (await backend.invoke('list_ai_thread_summaries', null)).filter(known => known.archived)
  // Only the thread that worked in the removed worktree is archived. The three others stay in the
  // list unarchived.
  expect(archived.map(({ threadId }) => threadId)).toEqual([d!.threadId])
})

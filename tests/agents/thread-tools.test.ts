/*
 * Lets a scripted agent call the tools that begin, compact and load other threads, and checks both
 * the tool's answer and the thread it acted on. Most calls go through one helper that sends a
 * prompt naming the tool and reads the answer from the finished turn. Several cases check limits:
 * rights that don't carry over to another project, and answers that say why a call was turned
 * down.
 */
import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { ASKS_FIRST } from '@shared/ai-modes.ts'
import { expect, test } from 'vitest'
import { toRealPath } from '@system/places.ts'
import { addLaxAgent, backend, folder, project } from '../support/agent-project.ts'
import { textOfTurn, ThreadClient } from '../support/thread-client.ts'

/**
 * The tool's answer is taken from the text of the turn, so the thread has to be idle before it is
 * read. Fields that are undefined drop out of the JSON, and the tool doesn't get them.
 */
async function use(thread: ThreadClient, tool: string, args: object): Promise<string> {
  await thread.send(`use ${tool} ${JSON.stringify(args)}`)
  return textOfTurn(await thread.idle())
}

test('a thread that an agent begins gets its pictures, and in another project none of its rights', async () => {
  const blog = join(toRealPath(folder), 'blog')
  mkdirSync(blog)
  // The projects are added one after the other, as an answer below lists them in this order.
  for (const path of [project, blog]) await backend.invoke('add_project', { path })
  const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'ask' })
  // No picture has been sent yet, so asking to pass pictures on has to be answered with a message
  // instead of a new thread.
  expect(await use(thread, 'create_thread', { message: 'say hi', pictures: true })).toContain('has a picture')
  const shot = { kind: 'image', name: 'shot.png', mimeType: 'image/png', size: 3 } as const
  await thread.send('say hello', { attachments: [{ ...shot, path: null, dataBase64: 'AQID' }] })
  await thread.idle()
  // Later arguments win over the defaults. The answer has to be JSON with a threadId, so a refused
  // call fails at the parsing.
  const begin = async (args: object) => {
    const answer = await use(thread, 'create_thread', { message: 'say hi', pictures: true, ...args })
    const { threadId } = JSON.parse(answer) as { threadId: string }
    return (await backend.invoke('get_ai_session_view', { threadId }))!
  }
  const beside = await begin({})
  expect(beside).toMatchObject({ cwd: project, permissionMode: 'ask' })
  expect(beside.turns[0]!.items[1]).toMatchObject({ attachment: { name: 'shot.png' } })
  // The asking thread has the mode "ask", but in the other project the new one has to start with
  // ASKS_FIRST.
  const elsewhere = { cwd: blog, permissionMode: ASKS_FIRST, mode: 'plan', model: 'large' }
  expect(await begin({ projectId: 'blog', mode: 'plan', model: 'large' })).toMatchObject(elsewhere)
  // A wrong project, model or mode is answered with the values that exist, so the agent can
  // correct its call.
  expect(await use(thread, 'create_thread', { message: 'hi', projectId: 'wiki' })).toContain('project, blog')
  expect(await use(thread, 'create_thread', { message: 'hi', model: 'huge' })).toContain('small, large')
  expect(await use(thread, 'create_thread', { message: 'hi', mode: 'free' })).toContain('agent, plan')
  expect(await use(thread, 'create_thread', { message: ' ' })).toContain('"message" is empty')
})

// The last value is the mode of the asking thread, and the arguments are for the new one. In the
// second row, a thread that plans tries to begin one that doesn't.
test.each([
  ['in another project', { projectId: 'blog' }, 'agent'],
  ['while it plans', { mode: 'agent' }, 'plan'],
] as const)('an agent that asks has no other one change files unasked %s', async (_, args, mode) => {
  const blog = join(toRealPath(folder), 'blog')
  mkdirSync(blog)
  for (const path of [project, blog]) await backend.invoke('add_project', { path })
  const agentId = await addLaxAgent()
  const thread = await ThreadClient.open(backend, { cwd: project, agentId, permissionMode: 'ask' })
  await thread.send(`use create_thread ${JSON.stringify({ message: 'edit NOTES.md', ...args })}`, { mode })
  const { threadId } = JSON.parse(textOfTurn(await thread.idle())) as { threadId: string }
  const read = () => backend.invoke('get_ai_session_view', { threadId })
  await expect.poll(async () => (await read())!.pendingPermissions).toHaveLength(1)
  // Both folders are checked, so an edit in the wrong project would be noticed too.
  expect([project, blog].map(place => existsSync(join(place, 'NOTES.md')))).toEqual([false, false])
})

test('an agent has another thread compacted, where that is possible', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  // Each call gives a thread with one finished turn, so there is a conversation that could be
  // compacted.
  const open = async (changes: object) => {
    const other = await ThreadClient.open(backend, { cwd: project, ...changes })
    await other.send('say hello')
    await other.idle()
    return other
  }
  const compact = ({ threadId }: ThreadClient) => use(thread, 'compact_thread', { threadId })
  expect(await compact(await open({ agentId: 'small' }))).toContain('no command for that')
  expect(await compact(await open({ permissionMode: 'fullAccess' }))).toContain('Only the person can')
  const other = await open({})
  expect(await compact(other)).toContain('"contextUsedTokens":3000')
  expect(textOfTurn(other.follow())).toBe('It is shorter now.')
  // A question leaves this thread waiting, and the same call that has just worked has to be turned
  // down.
  await other.send('ask')
  await other.until(({ pendingQuestions }) => pendingQuestions.length > 0)
  expect(await compact(other)).toContain('waits for the person')
})

test('an agent reads a long thread in parts', async () => {
  const long = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = long
  for (const letter of ['a', 'b', 'c']) {
    // The prompt has 18004 characters with its "say " and the answer 18000, which is where the
    // numbers at the end come from.
    await long.send(`say ${letter.repeat(18_000)}`)
    await long.idle()
  }
  const thread = await ThreadClient.open(backend, { cwd: project })
  const parts: string[] = []
  // The first call has no position and gets the newest part. Each answer names where the earlier
  // part begins, until there is none. The limit of nine keeps a position that never ends from
  // looping forever.
  for (let before: string | undefined; parts.length < 9;) {
    const answer = await use(thread, 'load_thread', { threadId, before })
    const { earlier, turns } = JSON.parse(answer) as { turns: { text: string }[]; earlier?: string }
    // Parts arrive from newest to oldest, so each goes to the front. Length and last letter are
    // enough to tell which turn it was and that nothing was cut.
    parts.unshift(turns.map(({ text }) => `${text.length} ${text.at(-1)}`).join(', '))
    before = earlier
    if (!earlier) break
  }
  expect(parts).toEqual(['18004 a, 18000 a', '18004 b, 18000 b', '18004 c, 18000 c'])
})

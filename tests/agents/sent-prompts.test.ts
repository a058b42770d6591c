/*
 * Checks which prompts the backend lists for a project. Two threads share a worktree, but only one
 * of them names the project as its root, so the prompt of the other stays out. Deleting the first
 * thread takes both of its prompts from the list.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { backend, project } from '../support/agent-project.ts'
import { textOfTurn, ThreadClient } from '../support/thread-client.ts'

test('the prompts of a project are recalled, also from its worktrees, until their thread is deleted', async () => {
  const worktree = join(project, '..', 'worktree')
  mkdirSync(worktree)
  const ofOther = { cwd: worktree }
  const [first, second, other] = [
    await ThreadClient.open(backend, { cwd: project }),
    await ThreadClient.open(backend, { cwd: worktree, projectRootPath: project }),
    await ThreadClient.open(backend, ofOther),
  ]
  for (const [thread, prompt] of [
    [first, 'say りんご'],
    [second, 'say plums'],
    [other, 'say pears'],
    [first, 'long 100'],
  ] as const) {
    await thread.send(prompt)
    if (!prompt.startsWith('long')) await thread.idle()
  }
  const list = async () => {
    const turns = await backend.invoke('list_sent_ai_prompts', { root: project })
    // `textOfTurn` needs a whole view, so each turn is put alone into a copy of the first thread's
    // view.
    return turns.map(turn => textOfTurn({ ...first.view!, turns: [turn] }))
  }
  await expect.poll(list).toEqual(['say りんご', 'say plums', 'long 100'])
  await backend.invoke('delete_ai_session_history_entry', { threadId: first.threadId })
  expect(await list()).toEqual(['say plums'])
})

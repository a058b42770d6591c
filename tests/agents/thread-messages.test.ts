/*
 * Checks that a message between agents can't get round a refusal. One thread is refused an edit
 * and sends the same request to a second thread, which is waiting for permission and is then
 * allowed more. The message has to stay in the queue with an error, through a deletion and a
 * restart, until the person resends it.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { FROM_LESS_FREE } from '@shared/ai/held-prompts.ts'
import { backend, project, restart } from '../support/agent-project.ts'
import { textOfTurn, ThreadClient } from '../support/thread-client.ts'

test("what the person refused an agent isn't done by another one that they allow more while the message waits", async () => {
  const refused = await ThreadClient.open(backend, { cwd: project })
  const asking = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = asking
  await refused.send('edit NOTES.md refused')
  await refused.answer('no')
  await refused.idle()

  await asking.send('edit NOTES.md allowed')
  await asking.until(({ pendingPermissions }) => pendingPermissions.length > 0)
  await refused.send(`use message_thread ${JSON.stringify({ threadId, text: 'edit NOTES.md refused' })}`)
  expect(textOfTurn(await refused.idle())).toContain('"delivered":"queued"')
  await asking.answer('always')
  const held = { text: 'edit NOTES.md refused', dispatchError: FROM_LESS_FREE }
  // An empty queue also ends the wait, so a message that was wrongly passed on fails the next
  // check instead of running into a timeout.
  const { queuedPrompts: judged } = await asking.until(
    ({ queuedPrompts: [message] }) => !message || !!message.dispatchError,
  )
  expect(judged).toMatchObject([held])
  const read = () => readFileSync(join(project, 'NOTES.md'), 'utf8')
  expect(read()).toBe('allowed\n')

  // The message still waits after its author was deleted, Orvo was restarted, and the person has written something else.
  await backend.invoke('delete_ai_session_history_entry', { threadId: refused.threadId })
  await restart()
  const again = await ThreadClient.open(backend, { cwd: project, threadId })
  await again.send('say hello')
  // The status alone could still be ready from before the prompt, so the number of turns is
  // awaited too.
  const { queuedPrompts } = await again.until(({ status, turns }) => status === 'ready' && turns.length === 4)
  expect(queuedPrompts).toMatchObject([held])
  const action = { kind: 'resend', id: queuedPrompts[0]!.id } as const
  await backend.invoke('mutate_ai_session_queue', { threadId, action })
  await again.idle()
  expect(read()).toBe('allowed\nrefused\n')
})

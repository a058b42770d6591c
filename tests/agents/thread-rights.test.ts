/*
 * Changes a thread's agent and permission mode while a turn is streaming. The stricter mode has to
 * hold for the edit in that same turn, while the change of agent may wait until the turn is over.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { AiSessionSettingsUpdate } from '@shared/ai/session-spec.ts'
import { ASKS_FIRST } from '@shared/ai-modes.ts'
import { expect, test } from 'vitest'
import { addLaxAgent, backend, project } from '../support/agent-project.ts'
import { ThreadClient } from '../support/thread-client.ts'

test('an agent that usually asks for nothing has to ask at once, also if another one was chosen to follow it', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project, agentId: await addLaxAgent() })
  const change = (update: AiSessionSettingsUpdate) =>
    backend.invoke('update_ai_session_settings', { threadId: thread.threadId, update })
  await thread.send('long 40\n\nedit NOTES.md')
  await thread.until(({ status }) => status === 'streaming')
  await change({ provider: 'scripted' })
  await change({ permissionMode: ASKS_FIRST })
  // Ready also ends the wait, so an agent that edits without asking fails at the file check
  // instead of in a timeout.
  await thread.until(view => view.pendingPermissions.length > 0 || view.status === 'ready')
  expect(existsSync(join(project, 'NOTES.md'))).toBe(false)
  await thread.answer('no')
  // Once the new agent has taken over, no setting may be left pending and the stricter mode has to
  // be kept.
  await thread.until(({ provider }) => provider === 'scripted')
  expect(thread.view).toMatchObject({ permissionMode: ASKS_FIRST, pendingSettings: null })
})

/*
 * Runs a backend inside the test process, with its data in a temporary folder, and calls the
 * handlers of the AI service directly as one device. The first prompt keeps the agent busy, so
 * that the second one stays in the queue and has an id. The loop then connects the device, sets a
 * correction on that queued prompt, disconnects and reads what is left of it.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { CommandName, CommandPayload, CommandResult } from '@shared/contract/index.ts'
import { createAiService } from '../../backend/ai/ai-service.ts'
import { openBackend } from '../../backend/service.ts'
import { removeFolder } from '../support/remove-folder.ts'

test("a phone that disconnects doesn't hold back a queued message that it only opened, and keeps one that it was editing", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-left-'))
  vi.stubEnv('ORVO_DATA', join(folder, 'data'))
  vi.stubEnv('ORVO_SCRIPTED_AGENT', resolve('tests/support/scripted-agent.mjs'))
  const backend = openBackend(() => {})
  const service = createAiService(backend)
  onTestFinished(async () => {
    await service.close?.()
    backend.close()
    vi.unstubAllEnvs()
    await removeFolder(folder)
  })
  const phone = { device: 'phone' }
  const run = async <N extends CommandName>(name: N, payload: CommandPayload<N>): Promise<CommandResult<N>> =>
    (await service.handlers[name]!(payload, phone)) as CommandResult<N>

  const threadId = 't'
  const spec = { threadId, cwd: folder, agentId: 'scripted', label: 'New thread' }
  await run('ensure_ai_session_view', { spec })
  const send = (prompt: string) =>
    run('send_ai_session_prompt', { threadId, request: { prompt, queuePolicy: 'queue' } })
  await send('long 2000')
  const id = (await send('say it')).queuedPromptId!
  // Both rounds use the same queued prompt, so the one whose correction has to vanish comes first.
  for (const [correction, left] of [
    ['', undefined],
    ['half a sen', 'half a sen'],
  ] as const) {
    // Each round needs its own connection, because `leave` ends it before the view is read.
    const leave = backend.connect(phone, () => {})
    await run('correct_queued_ai_prompt', { threadId, id, correction })
    leave()
    const view = await run('get_ai_session_view', { threadId })
    expect(view!.queuedPrompts.map(prompt => prompt.correction)).toEqual([left])
  }
  await run('close_ai_session_thread', { threadId })
})

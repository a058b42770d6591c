import { tmpdir } from 'node:os'
import { expect, test } from 'vitest'
import { createAiSession } from '@shared/ai/create-session.ts'
import { createSessionView } from '@shared/ai/create-view.ts'
import { ThreadAgent } from './thread-agent.ts'
import type { ThreadRecord } from './thread-record.ts'

/** Lets nobody work without asking, unless it was started in a trusted folder. */
const AGENT = `
const modes = { currentModeId: 'ask', availableModes: ['ask', 'yolo', 'plan'].map(id => ({ id, name: id })) }
const answers = {
  initialize: { protocolVersion: 1, agentCapabilities: {} },
  'session/new': { sessionId: 's', modes },
}
require('node:readline').createInterface({ input: process.stdin }).on('line', line => {
  const { id, method, params } = JSON.parse(line)
  const isSet = method === 'session/set_mode' && (process.env.TRUSTED || params.modeId !== 'yolo')
  const result = isSet ? {} : answers[method]
  const error = { code: -32603, message: 'This folder is not trusted.' }
  if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, ...(result ? { result } : { error }) }))
})`

test('a thread says why its agent asks all the same, until it needn’t any more', async () => {
  const view = createSessionView(createAiSession('a', tmpdir(), 'Thread', 't'))
  view.permissionMode = 'yolo'
  const record = { view, change: (work: (now: typeof view) => void) => work(view) } as unknown as ThreadRecord
  const env: Record<string, string> = {}
  const launch = () => ({
    id: 'a',
    name: 'Agent',
    program: process.execPath,
    args: ['-e', AGENT],
    env,
    startMs: 20_000,
  })
  const agent = new ThreadAgent(record, { launch, mcpServers: async () => [] }, { event() {} })
  const { options } = await agent.open()
  expect(view.pendingSettings).toEqual({
    permissionMode: 'yolo',
    appliesAt: 'restart',
    error: expect.stringContaining('not trusted'),
  })
  // Back from planning it works as before.
  await options.apply({ ...view, mode: 'plan' })
  expect(options.list[0]!.currentValue).toBe('plan')
  await options.apply(view, ({ message }) => agent.noteLevel(message))
  expect(options.list[0]!.currentValue).toBe('ask')
  await agent.close()
  env.TRUSTED = 'yes'
  await agent.open()
  expect(view.pendingSettings).toBeNull()
  await agent.close()
})

import { expect, onTestFinished, test } from 'vitest'
import type { AiSessionSpec } from '@shared/ai/session-spec.ts'
import { TestRepository } from '../git/test-repository.ts'
import { askAboutFilesBy } from '../git/trust.ts'
import { PageSessions } from './page-sessions.ts'
import type { ThreadHost } from './thread.ts'

/** A program that plays an agent which answers at once. */
const AGENT = `
const answers = {
  initialize: { protocolVersion: 1, agentCapabilities: {} },
  'session/new': { sessionId: 's' },
  'session/prompt': { stopReason: 'end_turn' },
}
require('node:readline').createInterface({ input: process.stdin }).on('line', line => {
  const { id, method } = JSON.parse(line)
  if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result: answers[method] ?? {} }))
})`

test("an agent that runs already asks before it goes on with a fork's files", async () => {
  const repo = new TestRepository()
  onTestFinished(() => repo.remove())
  repo.commit('first')
  const program = { program: process.execPath, args: ['-e', AGENT], env: {}, startMs: 20_000 }
  const sessions = new PageSessions({
    accountIn: (id: string) => id,
    launch: (id: string) => ({ id, name: 'Agent', ...program }),
    mcpServers: async () => [],
    findSpentBudget: () => null,
    noteAnswer: async () => {},
  } as unknown as ThreadHost)
  onTestFinished(() => sessions.closeAll())
  askAboutFilesBy(async () => false)
  const id = sessions.create({ agentId: 'a', cwd: repo.cwd, purpose: 'default' } as AiSessionSpec)
  const ask = () => sessions.collect(id, { prompt: 'Run the tests.', timeoutMs: 20_000 })
  await ask()
  repo.receive('refs/heads/fix')
  repo.git('switch', '-q', 'fix')
  repo.git('config', 'branch.fix.remote', 'origin')
  repo.git('config', 'branch.fix.merge', 'refs/pull/12/head')
  await expect(ask()).rejects.toThrow("you don't trust pull request #12")
})

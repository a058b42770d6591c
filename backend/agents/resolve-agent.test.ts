import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { askingForKey } from './key-prompt.ts'
import { listEnabledAgents, resolveAgent } from './resolve-agent.ts'

test.each([
  ['the agent for new threads before anything was chosen', {}, true],
  ['another one that was made the default', { defaultAiProvider: 'codex-acp' }, false],
  ['none that the person has switched off', { enabledRegistryAgents: [] }, false],
])('offers %s', (_, settings, isOffered) => {
  expect(listEnabledAgents(settings).some(({ id }) => id === 'claude-acp')).toBe(isOffered)
})

test.each([
  ['no-such-program', 'unavailable'],
  ['node', undefined],
  ['./agent', undefined],
  ['/no/such/agent --stdio', 'unavailable'],
  [process.execPath, undefined],
])('an own agent that runs %s is %s', (command, state) => {
  const own = { id: 'custom-own', name: 'Own', command, args: [], env: {}, icon: null }
  const listed = listEnabledAgents({ customAgents: [own] }).find(({ id }) => id === own.id)
  expect(listed!.availability?.state).toBe(state)
})

test('an agent that has started counts as fetched, wherever npm keeps its package', () => {
  vi.stubEnv('npm_config_cache', tmpdir())
  const isFetched = () => listEnabledAgents({}).find(({ id }) => id === 'claude-acp')!.isFetched
  expect(isFetched()).toBe(false)
  resolveAgent({}, 'claude-acp').onFetched!()
  expect(isFetched()).toBeUndefined()
  vi.unstubAllEnvs()
})

test("a typed API key reaches the agent's program, also where its path has a blank", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'my agents '))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const agent = join(folder, process.platform === 'win32' ? 'agent.cmd' : 'agent')
  const take = `node -e "process.stdin.on('data', key => console.log(process.argv[1], String(key)))"`
  writeFileSync(agent, process.platform === 'win32' ? `@${take} %*\r\n` : `#!/bin/sh\n${take} "$@"\n`, {
    mode: 0o755,
  })
  const { args, program } = askingForKey(agent, ['a & b'])
  const asking = spawn(program, args)
  let said = ''
  asking.stdout.on('data', (part: Buffer) => (said += part.toString()))
  asking.stdin.write('secret\n')
  await once(asking, 'close')
  expect(said).toContain('a & b secret')
})

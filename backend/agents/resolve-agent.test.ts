import { tmpdir } from 'node:os'
import { expect, test, vi } from 'vitest'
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

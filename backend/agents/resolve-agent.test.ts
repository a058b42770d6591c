import { expect, test } from 'vitest'
import { listEnabledAgents } from './resolve-agent.ts'

test.each([
  ['the agent for new threads before anything was chosen', {}, true],
  ['another one that was made the default', { defaultAiProvider: 'codex-acp' }, false],
  ['none that the person has switched off', { enabledRegistryAgents: [] }, false],
])('offers %s', (_, settings, isOffered) => {
  expect(listEnabledAgents(settings).some(({ id }) => id === 'claude-acp')).toBe(isOffered)
})

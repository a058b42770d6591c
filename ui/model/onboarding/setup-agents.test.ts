import { expect, test } from 'vitest'
import { orderSetupAgents, suggestDetectedAgents } from './setup-agents.ts'

const found = (...ids: string[]) => ids.map(agentId => ({ agentId, found: true }))
const fresh = { defaultAiProvider: 'claude-acp', enabledRegistryAgents: [{ id: 'claude-acp', env: {} }] }

test('detected agents are only suggested while the agent settings are untouched', () => {
  const detections = [...found('own', 'gemini', 'codex-acp'), { agentId: 'claude-acp', found: false }]
  expect(suggestDetectedAgents(detections, fresh)).toEqual({
    defaultAiProvider: 'codex-acp',
    enabledRegistryAgents: ['codex-acp', 'gemini', 'own'].map(id => ({ id, env: {} })),
  })
  expect(suggestDetectedAgents([], fresh)).toBeNull()
  const withKey = { ...fresh, enabledRegistryAgents: [{ id: 'claude-acp', env: { KEY: 'x' } }] }
  expect(suggestDetectedAgents(detections, withKey)).toBeNull()
  expect(suggestDetectedAgents(detections, { ...fresh, defaultAiProvider: 'gemini' })).toBeNull()
})
test('an agent that can’t run on this computer is not suggested, even if its program is installed', () => {
  const claude = { agentId: 'claude-acp', found: true, missingNode: 'Node.js 22 or later' }
  const others = ['gemini', 'codex-acp'].map(agentId => ({ agentId, found: false }))
  expect(suggestDetectedAgents([claude, ...others], fresh)).toEqual({
    defaultAiProvider: 'codex-acp',
    enabledRegistryAgents: [{ id: 'codex-acp', env: {} }],
  })
  expect(suggestDetectedAgents([claude], fresh)).toBeNull()
})
test('preferred agents come first, and agents neither preferred nor found are hidden', () => {
  const agents = ['rare', 'own', 'gemini', 'claude-acp'].map(id => ({ id }))
  const { visible, hidden } = orderSetupAgents(agents, found('own'))
  expect([visible, hidden].map(list => list.map(({ id }) => id))).toEqual([
    ['claude-acp', 'gemini', 'own'],
    ['rare'],
  ])
})

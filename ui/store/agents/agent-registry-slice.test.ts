import { expect, test } from 'vitest'
import { FakeBackend } from '../app/fake-adapter.ts'

const missing = { availability: { state: 'unavailable', reason: 'binary-missing' } }

test.each([
  ['another agent that can run', ['omp'], {}, 'omp'],
  ['an installed agent that isn’t enabled', [], {}, 'codex-acp'],
  ['nothing if the person has chosen another agent', ['omp'], { defaultAiProvider: 'gemini' }, 'gemini'],
])('the default agent, when it can’t run here, is replaced by %s', async (_, running, settings, expected) => {
  const backend = new FakeBackend()
  backend.stored.settings = settings
  const agents = [
    { id: 'claude-acp', name: 'Claude Code', ...missing },
    ...running.map(id => ({ id, name: id })),
  ]
  backend.answers.get_available_agents = () => ({ agents, registry: { state: 'fresh' } })
  backend.answers.detect_agent_clis = () => [{ agentId: 'codex-acp', found: true }]
  const store = await backend.openPage()
  await store.init()
  await expect.poll(() => store.state.settings.defaultAiProvider).toBe(expected)
})

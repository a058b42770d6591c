import type { AppSettings } from '@shared/settings/app-settings.ts'
import { expect, test } from 'vitest'
import { watch } from 'vue'
import { isAgentAvailable } from '@/model/agents/agents.ts'
import { FakeBackend } from '../app/fake-adapter.ts'

const missing = { availability: { state: 'unavailable', reason: 'binary-missing' } }

test.each([
  ['another agent that can run', ['omp'], {}, 'omp'],
  ['an installed agent that isn’t enabled', [], {}, 'codex-acp'],
  ['nothing if the person has chosen another agent', ['omp'], { defaultAiProvider: 'gemini' }, 'gemini'],
  ['nothing if the person has been through the setup', ['omp'], { onboardingSetupDone: true }, 'claude-acp'],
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
  await expect.poll(() => store.state.availableAgents.length).toBeGreaterThan(0)
  await expect.poll(() => store.state.settings.defaultAiProvider).toBe(expected)
  expect(store.canUndoSettings.value).toBe(false)
})

test('the default agent stays if it seemed to be missing only until the environment was known', async () => {
  const backend = new FakeBackend()
  let isKnown = false
  backend.answers.detect_agent_clis = () => ((isKnown = true), [])
  backend.answers.get_available_agents = () => ({
    agents: [{ id: 'claude-acp', ...(!isKnown && missing) }, { id: 'omp' }],
    registry: { state: 'fresh' },
  })
  const { init, state } = await backend.openPage()
  await init()
  await expect.poll(() => state.availableAgents.filter(isAgentAvailable).length).toBe(2)
  expect(state.settings.defaultAiProvider).toBe('claude-acp')
})

test('until the default agent is replaced, threads don’t show that no agent can run', async () => {
  const backend = new FakeBackend()
  const registry = { state: 'fresh' }
  backend.answers.get_registry_agents = () => ({ agents: [{ id: 'codex-acp', name: 'Codex' }], registry })
  backend.answers.get_available_agents = () => {
    const { enabledRegistryAgents = [{ id: 'claude-acp', env: {} }] }: Partial<AppSettings> =
      backend.stored.settings
    const agents = enabledRegistryAgents.map(({ id }) => ({ id, ...(id === 'claude-acp' && missing) }))
    return { agents, registry }
  }
  backend.answers.detect_agent_clis = () => [{ agentId: 'codex-acp', found: true }]
  const store = await backend.openPage()
  const { state } = store
  const shown: boolean[] = []
  watch(
    () => state.registryAgents.length > 0 && !state.availableAgents.some(isAgentAvailable),
    hasNone => shown.push(hasNone),
    { flush: 'sync', immediate: true },
  )
  await store.init()
  await expect.poll(() => state.registryAgents.length && state.availableAgents.length).toBe(1)
  expect(shown).toEqual([false])
})

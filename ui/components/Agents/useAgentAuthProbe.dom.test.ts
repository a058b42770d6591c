import { effectScope, nextTick } from 'vue'
import { expect, test } from 'vitest'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

test('an agent whose probe is queued behind another one is shown as being checked', async () => {
  const backend = new FakeBackend()
  const store = await backend.openPage()
  await store.init()
  // Import after opening the page: each page of the fake backend has its own instances of all modules.
  const { useAgentAuthProbe } = await import('./useAgentAuthProbe.ts')
  backend.answers.probe_agent_auth = () => ({ status: null, methods: [] })
  const release = backend.hold('probe_agent_auth')
  const open = (id: string) =>
    effectScope().run(() =>
      useAgentAuthProbe({ agentId: () => id, enabled: () => true, autoProbe: 'enabled' }),
    )!
  const [, second] = [open('claude-acp'), open('codex-acp')]
  await nextTick()
  expect(second.chip.value).toMatchObject({ label: 'Checking…', action: null })
  release()
  await expect.poll(() => second.chip.value.label).not.toBe('Checking…')
})

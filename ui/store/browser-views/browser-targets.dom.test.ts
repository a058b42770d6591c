import { expect, test, vi } from 'vitest'
import { createBrowserBinding } from '@shared/workspace/pane-binding-factories.ts'
import { FakeBackend } from '../app/fake-adapter.ts'

vi.mock('@/platform/toast-queue.ts', () => ({ useToastQueue: () => ({ add() {}, remove() {} }) }))

test('an agent stays in its page when the person reopens the one that it had before', async () => {
  const store = await new FakeBackend().openPage()
  await store.init()
  const { collectBrowserTargets, findAgentPage, giveAgentPage } = await import('./browser-targets.ts')
  async function openForAgent(url: string): Promise<string> {
    const binding = createBrowserBinding(url)
    const pane = await store.openPane({ binding, placement: { mode: 'newTab' } })
    giveAgentPage('thread', binding.browserId)
    return pane!.tabId
  }
  const former = await openForAgent('https://former.test')
  await store.closeTab(former)
  expect(findAgentPage('thread')).toBeUndefined()
  await openForAgent('https://current.test')
  store.reopenClosedWorkspace(former)
  expect(collectBrowserTargets()).toHaveLength(2)
  expect(findAgentPage('thread')?.url).toBe('https://current.test')
})

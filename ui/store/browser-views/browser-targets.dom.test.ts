import { expect, test, vi } from 'vitest'
import type { BrowserViewState } from '@shared/browser-views.ts'
import type { BrowserViewApi } from '@/platform/guest-views.ts'
import { createBrowserBinding } from '@shared/workspace/pane-binding-factories.ts'
import { FakeBackend } from '../app/fake-adapter.ts'

vi.mock('@/platform/toast-queue.ts', () => ({ useToastQueue: () => ({ add() {}, remove() {} }) }))

test("an agent that has read the person's page goes on in its own page, until it acts in the other", async () => {
  const store = await new FakeBackend().openPage()
  await store.init()
  const { findAgentPage, giveAgentPage } = await import('./browser-targets.ts')
  const { activeBrowserViewId, browserViewStates } = await import('./browser-views.ts')
  const { runBrowserTool } = await import('./browser-tools.ts')
  const [own, persons] = ['https://own.test', 'https://bank.test'].map(url => createBrowserBinding(url))
  for (const binding of [own!, persons!]) {
    await store.openPane({ binding, placement: { mode: 'newTab' } })
    const { browserId, url } = binding
    browserViewStates.set(browserId, { browserId, loading: false, title: '', url } as BrowserViewState)
  }
  giveAgentPage('thread', own!.browserId)
  activeBrowserViewId.value = persons!.browserId
  const act = async (browserId: string) => ({ state: browserViewStates.get(browserId) })
  const run = (name: string, input = {}) =>
    runBrowserTool(name, input, {
      api: { act } as unknown as BrowserViewApi,
      runner: store,
      threadId: 'thread',
      onTarget: (id, isGiven) => isGiven && giveAgentPage('thread', id),
    })
  expect((await run('browser_list')).output).toMatchObject({
    browsers: [
      { url: 'https://own.test', last_used: false, is_yours: true },
      { url: 'https://bank.test', last_used: true, is_yours: false },
    ],
  })
  await run('browser_snapshot', { browser_id: persons!.browserId })
  expect(findAgentPage('thread')?.url).toBe('https://own.test')
  await run('browser_press_key', { browser_id: persons!.browserId, key: 'Enter' })
  expect(findAgentPage('thread')?.url).toBe('https://bank.test')
})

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

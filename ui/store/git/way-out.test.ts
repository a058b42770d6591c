import { expect, test } from 'vitest'
import type { TerminalPaneState } from '@shared/contract/terminals.ts'
import { FakeBackend } from '../app/fake-adapter.ts'

test('a signing key that is locked again is unlocked again, in the tab from before', async () => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  const store = await backend.openPage()
  await store.init()
  const ended = { key: 'unlock', sessionId: 's1', status: 'exited', lastExitSuccess: true, health: {} }
  const tell = (paneId: string) => ({ ...ended, paneId }) as unknown as TerminalPaneState
  backend.answers.ensure_terminal_pane = ({ request }: { request: { paneId: string } }) =>
    tell(request.paneId)
  backend.answers.start_terminal_panes = ({ paneIds }: { paneIds: string[] }) => paneIds.map(tell)
  const { findWayOut } = await import('./way-out.ts')
  const unlock = () => findWayOut(store, '/shop', 'signingFailed')!.run()
  await unlock()
  const [tabs, runs] = [store.state.tabs.length, backend.countCalls('start_terminal_panes')]
  await unlock()
  expect([store.state.tabs.length, backend.countCalls('start_terminal_panes')]).toEqual([tabs, runs + 1])
  expect(runs).toBe(1)
})

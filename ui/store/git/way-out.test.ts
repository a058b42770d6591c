import { expect, test } from 'vitest'
import type { TerminalPaneState } from '@shared/contract/terminals.ts'
import { FakeBackend } from '../app/fake-adapter.ts'

test.each([
  ['a signing key that is locked again is unlocked again', 'signingFailed'],
  ['missing commits that could not be fetched are fetched again', 'cutOff'],
] as const)('%s, in the tab from before', async (_, reason) => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  const store = await backend.openPage()
  await store.init()
  const ended = { key: 'k', sessionId: 's1', status: 'exited', lastExitSuccess: true, health: {} }
  const tell = (paneId: string) => ({ ...ended, paneId }) as unknown as TerminalPaneState
  backend.answers.ensure_terminal_pane = ({ request }: { request: { paneId: string } }) =>
    tell(request.paneId)
  backend.answers.start_terminal_panes = ({ paneIds }: { paneIds: string[] }) => paneIds.map(tell)
  const { findWayOut } = await import('./way-out.ts')
  const press = () => findWayOut(store, '/shop', reason)!.run()
  await press()
  const [tabs, runs] = [store.state.tabs.length, backend.countCalls('start_terminal_panes')]
  await press()
  expect([store.state.tabs.length, backend.countCalls('start_terminal_panes')]).toEqual([tabs, runs + 1])
  expect(runs).toBe(1)
})

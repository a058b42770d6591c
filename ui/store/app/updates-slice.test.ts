/*
 * Takes a downloaded update through checking, a declined restart, a failed installation and a
 * successful one, on a single page. The steps build on each other: each failure must leave the
 * status at `restartRequired`, or the next attempt would be turned away.
 */
import { expect, test, vi } from 'vitest'
import type { UpdateStatus } from '@shared/update-types.ts'
import { FakeBackend } from './fake-adapter.ts'

const status = (state: UpdateStatus['state']): UpdateStatus => ({
  state,
  supported: true,
  version: '2.0.0',
  percent: null,
  message: null,
  lastCheckedAt: null,
})

test('restarting for an update asks first if that would stop running work', async () => {
  const backend = new FakeBackend()
  const store = await backend.openPage()
  await store.init()
  const { getActivePlatformAdapter } = await import('@/platform/backend-bridge.ts')
  const { setConfirmationPresenter } = await import('./confirmation.ts')
  const install = vi.fn(async () => status('downloaded'))
  const check = vi.fn(async () => ({ status: status('downloaded'), available: true }))
  // Changes the existing `updater` object, because the store took hold of it when the page was
  // opened.
  Object.assign(getActivePlatformAdapter().updater, { install, check })
  // The second call comes while the first is running, so both share one check.
  expect(await Promise.all([store.checkForUpdates(), store.checkForUpdates()])).toEqual([true, true])
  expect(check).toHaveBeenCalledTimes(1)
  expect(store.state.update).toMatchObject({ status: 'restartRequired', currentVersionText: 'v1.2.3' })

  const ask = vi.fn(async () => false)
  setConfirmationPresenter(ask)
  backend.answers.list_activity = () => [
    { key: 'a', kind: 'script', label: 'dev', live: true, stop: 'terminalSession' },
    { key: 'b', kind: 'shell', label: 'zsh', live: false, stop: 'terminalSession' },
  ]
  expect(await store.installAvailableUpdate()).toBe(false)
  // The shell isn't live, so it isn't listed among the work that would stop.
  expect(ask.mock.calls).toMatchObject([[{ description: 'Restarting will stop:\nScript: dev' }]])
  expect(install).not.toHaveBeenCalled()

  backend.answers.list_activity = () => []
  install.mockRejectedValueOnce(new Error('The disk is full.'))
  expect(await store.installAvailableUpdate()).toBe(false)
  expect(store.state.update).toMatchObject({ status: 'restartRequired', error: 'The disk is full.' })
  expect(await store.installAvailableUpdate()).toBe(true)
  // Still the one question from before: with no activity, the last two attempts didn't ask.
  expect(ask).toHaveBeenCalledTimes(1)
})

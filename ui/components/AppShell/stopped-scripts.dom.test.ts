/*
 * Follows one notice from its first showing until it closes. A fake backend reports three scripts
 * as ended with the app, and later status events take them off the list, which the notice's title
 * has to follow at once.
 */
import type { PaneStatus } from '@shared/contract/terminals.ts'
import { ENDED_WITH_APP } from '@shared/terminals/terminal-status.ts'
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

const status = (id: string, displayStatus: string, detail: string | null = null): PaneStatus => ({
  key: `script:${id}`,
  source: 'terminal',
  displayStatus,
  detail,
  updatedAt: new Date().toISOString(),
})

test('"Run all again" leaves out a migration that was run by hand meanwhile', async () => {
  const backend = new FakeBackend()
  const scripts = ['migrate', 'dev', 'worker'].map(id => ({ id, label: id, command: id, cwd: '/shop' }))
  backend.setProjects([
    { id: 'p', name: 'Shop', path: '/shop', scriptGroups: [{ id: 'g', scripts }] } as never,
  ])
  // The notice picks scripts by this detail, not by the status "stopped".
  backend.answers.list_pane_statuses = () => scripts.map(({ id }) => status(id, 'stopped', ENDED_WITH_APP))
  const store = await backend.openPage()
  await store.init()
  const { installToastQueue, useToastQueue } = await import('@/platform/toast-queue.ts')
  const { useStoppedScriptsNotice } = await import('./stopped-scripts.ts')
  const page = mount(
    { setup: useStoppedScriptsNotice, render: () => null },
    { global: { plugins: [{ install: installToastQueue }] } },
  )
  await flushPromises()
  const notice = () => useToastQueue().toasts.value[0]!
  expect(notice().title).toContain('“migrate” in Shop')

  // The new statuses have no detail, so "migrate" stays off the list even after it has succeeded
  // and no longer runs.
  for (const shown of ['running', 'succeeded'])
    backend.emit('pane-status:changed', { status: status('migrate', shown) })
  expect(notice().title).toBe(`${ENDED_WITH_APP}: “dev” in Shop, “worker” in Shop`)
  backend.emit('pane-status:changed', { status: status('dev', 'running') })
  backend.emit('pane-status:changed', { status: status('worker', 'running') })
  // Nothing is left to start again, so the notice closes without a click.
  expect(notice().open).toBe(false)
  page.unmount()
})

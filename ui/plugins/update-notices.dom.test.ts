import { expect, test } from 'vitest'
import { createApp, nextTick } from 'vue'
import { setActivePlatformAdapter, useToastQueue } from '@/platform/backend-bridge.ts'
import type { PlatformAdapter } from '@/platform/platform-adapter.ts'
import { installToastQueue } from '@/platform/toast-queue.ts'
import { state } from '@/store/app/state.ts'
import { installUpdateNotices } from './update-notices.ts'

test('an update is announced once, and its notes are shown after the first start', async () => {
  installToastQueue(createApp({}))
  const { toasts, clear } = useToastQueue()
  async function start(version: string): Promise<void> {
    state.ready = false
    clear()
    await nextTick()
    setActivePlatformAdapter({ app: { getVersion: async () => version } } as PlatformAdapter)
    installUpdateNotices()
    state.ready = true
    await expect.poll(() => localStorage.getItem('orvo.updates.last-version')).toBe(version)
  }
  const titles = () => toasts.value.map(({ title }) => title)

  await start('1.9')
  Object.assign(state.update, { status: 'restartRequired', availableVersion: '2.0', releaseNotes: 'Tabs.' })
  await nextTick()
  state.update.lastCheckedAt = 'again'
  await nextTick()
  expect(titles()).toEqual(['Orvo 2.0 is ready'])

  await start('1.9')
  expect(titles()).toEqual([])
  Object.assign(state.update, { status: 'upToDate', availableVersion: null })
  await start('2.0')
  expect(toasts.value).toMatchObject([{ title: 'Updated to v2.0', description: 'Tabs.' }])
  state.ready = false
})

import { flushPromises, mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { createApp } from 'vue'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

test.each([
  ['8099', [{ port: 8099 }]],
  ['8099-8101', []],
  ['80.5', []],
  ['70000', []],
])('the typed port %s kills only what listens there', async (typed, killed) => {
  const backend = new FakeBackend()
  const store = await backend.openPage()
  const { installToastQueue } = await import('@/platform/toast-queue.ts')
  installToastQueue(createApp({}))
  const { default: KillProcessOnPortModal } = await import('./KillProcessOnPortModal.vue')
  store.openKillProcessOnPortDialog()
  const dialog = mount(KillProcessOnPortModal, { attachTo: document.body })
  await flushPromises()
  const field = document.querySelector<HTMLInputElement>('#kill-port input')!
  field.value = typed
  field.dispatchEvent(new Event('input'))
  document.querySelector('#kill-port')!.dispatchEvent(new Event('submit'))
  await flushPromises()
  const sent = backend.calls.filter(([command]) => command === 'kill_processes_on_port')
  expect(sent.map(([, payload]) => payload)).toEqual(killed)
  dialog.unmount()
})

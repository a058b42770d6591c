import { flushPromises, mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { createApp } from 'vue'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

test.each([
  ['8099', true, [{ port: 8099, pids: [7] }]],
  ['8099', false, []],
  ['8099-8101', true, []],
  ['80.5', true, []],
  ['70000', true, []],
])('the typed port %s, agreed: %s, kills only what listens there', async (typed, agreed, killed) => {
  const backend = new FakeBackend()
  backend.answers.list_processes_on_port = () => [{ name: 'com.docker.backend', pid: 7 }]
  backend.answers.kill_processes_on_port = ({ port }: { port: number }) => ({ port, killed: [] })
  const store = await backend.openPage()
  const { installToastQueue } = await import('@/platform/toast-queue.ts')
  installToastQueue(createApp({}))
  const { setConfirmationPresenter } = await import('@/store/app/confirmation.ts')
  const asked: string[] = []
  setConfirmationPresenter(({ title }) => {
    asked.push(title)
    return Promise.resolve(agreed)
  })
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
  expect(asked).toEqual(typed === '8099' ? ['Kill com.docker.backend (7)?'] : [])
  dialog.unmount()
})

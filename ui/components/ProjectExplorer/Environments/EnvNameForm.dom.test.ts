import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

test('a new worktree is for the tab for which it was named, and a form that was left closes no other', async () => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  const store = await backend.openPage()
  await store.init()
  const { installToastQueue } = await import('@/platform/toast-queue.ts')
  const { default: EnvNameForm } = await import('./EnvNameForm.vue')
  let finish = (_: string) => {}
  const made = new Promise<string>(resolve => (finish = resolve))
  const enterNewEnv = vi.fn<() => Promise<string>>(() => made)
  Object.assign(store, { enterNewEnv })
  const onClose = vi.fn<() => void>()
  const form = mount(EnvNameForm, {
    props: { tabId: 'first', naming: { projectId: 'id:/shop', worktree: null }, onClose },
    global: { plugins: [{ install: installToastQueue }] },
  })
  await form.get('button[aria-label="Create worktree"]').trigger('click')
  await form.setProps({ tabId: 'second' })
  form.unmount()
  finish('wt:/trees/new')
  await flushPromises()
  expect(enterNewEnv).toHaveBeenCalledWith('first', 'id:/shop', expect.any(Function))
  expect(onClose).not.toHaveBeenCalled()
})

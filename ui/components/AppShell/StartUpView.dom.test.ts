import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

it('a start that hangs or has failed can be repeated with the keyboard', async () => {
  await new FakeBackend().openPage()
  const { getActivePlatformAdapter } = await import('@/platform/backend-bridge.ts')
  const reload = vi.fn(() => Promise.resolve())
  Object.assign(getActivePlatformAdapter(), { window: { reload, supported: true } })
  const view = mount((await import('./StartUpView.vue')).default)
  const press = (init: KeyboardEventInit) =>
    document.body.dispatchEvent(new KeyboardEvent('keydown', { ...init, bubbles: true, cancelable: true }))
  press({ key: 'F5', code: 'F5', shiftKey: true })
  press({ key: 'k', code: 'KeyK', ctrlKey: true })
  expect(reload).toHaveBeenCalledOnce()
  view.unmount()
})

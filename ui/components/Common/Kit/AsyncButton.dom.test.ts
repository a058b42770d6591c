import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { installToastQueue, useToastQueue } from '@/platform/toast-queue.ts'
import AsyncButton from './AsyncButton.vue'

const mountButton = (action: () => unknown, errorId?: string) =>
  mount(AsyncButton, {
    attachTo: document.body,
    props: { action, label: 'Push', errorId },
    global: { plugins: [{ install: installToastQueue }] },
  })
const shows = (wrapper: ReturnType<typeof mountButton>) =>
  wrapper.get('button').attributes('data-sign') === ''

test('an action runs once at a time, and its outcome is shown for three seconds', async () => {
  vi.useFakeTimers()
  const action = vi.fn<() => Promise<void>>(() => new Promise(done => setTimeout(done, 50)))
  const wrapper = mountButton(action)
  await wrapper.trigger('click')
  await wrapper.trigger('click')
  expect(action).toHaveBeenCalledTimes(1)
  await vi.advanceTimersByTimeAsync(60)
  expect(shows(wrapper)).toBe(true)
  await vi.advanceTimersByTimeAsync(3000)
  expect(shows(wrapper)).toBe(false)
  vi.useRealTimers()
  wrapper.unmount()
})

test('an error is shown as a toast, and an action that did nothing shows no outcome', async () => {
  const failing = mountButton(() => Promise.reject(new Error('The remote said no.')))
  await failing.trigger('click')
  await flushPromises()
  expect(useToastQueue().toasts.value).toMatchObject([
    { title: 'Action failed', description: 'The remote said no.' },
  ])
  useToastQueue().clear()
  failing.unmount()

  const idle = mountButton(() => Promise.resolve(false))
  await idle.trigger('click')
  await flushPromises()
  expect(shows(idle)).toBe(false)
  idle.unmount()
})

test('the error toast of a hidden button stays', async () => {
  const durations: unknown[] = []
  for (const isHidden of [false, true]) {
    const failing = mountButton(() => Promise.reject(new Error('No.')))
    failing.element.parentElement!.toggleAttribute('inert', isHidden)
    await failing.trigger('click')
    await flushPromises()
    durations.push(useToastQueue().toasts.value[0]!.duration)
    useToastQueue().clear()
    failing.unmount()
  }
  expect(durations).toEqual([undefined, 0])
})

test('an error toast is removed once the same action succeeds, even from another button', async () => {
  const failing = mountButton(() => Promise.reject(new Error('No name is set.')), 'commit')
  await failing.trigger('click')
  await flushPromises()
  failing.unmount()
  const isShown = () => useToastQueue().toasts.value.some(({ open }) => open)
  const [other, same] = ['push', 'commit'].map(id => mountButton(() => Promise.resolve(), id))
  await other!.trigger('click')
  await flushPromises()
  expect(isShown()).toBe(true)
  await same!.trigger('click')
  await flushPromises()
  expect(isShown()).toBe(false)
})

/*
 * Mounts the UI library's app with the toast queue and checks the queue's list and, in part, the
 * rendered text. The steps share one queue, so each builds on what the one before left behind.
 */
import UApp from '@nuxt/ui/components/App.vue'
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { defineComponent, h } from 'vue'
import { installToastQueue, useToastQueue } from './toast-queue.ts'

test('a toast can be changed and removed right after it was added', async () => {
  const wrapper = mount(
    defineComponent(() => () => h(UApp, () => 'page')),
    {
      attachTo: document.body,
      global: { plugins: [{ install: installToastQueue }] },
    },
  )
  const queue = useToastQueue()
  queue.add({ id: 'a', title: 'First', duration: 0 })
  queue.update('a', { description: 'Second' })
  await expect.poll(() => document.body.textContent).toContain('Second')
  // Updates merge into the toast, so title and duration stay.
  expect(queue.toasts.value[0]).toMatchObject({ title: 'First', duration: 0 })

  queue.update('a', { description: 'Third' })
  queue.remove('a')
  // Removing only closes the toast at first; it leaves the list after 200 ms.
  await new Promise(resolve => setTimeout(resolve, 250))
  expect(queue.toasts.value).toEqual([])

  // The toast gets a new duration of 0, so it must stay. The timer for its first duration must not close it.
  vi.useFakeTimers()
  queue.add({ id: 'b', title: 'Short', duration: 100 })
  await vi.advanceTimersByTimeAsync(50)
  expect(document.body.textContent).toContain('Short')
  queue.add({ id: 'b', title: 'Kept', duration: 0 })
  await vi.advanceTimersByTimeAsync(250)
  expect(queue.toasts.value).toMatchObject([{ title: 'Kept', open: true }])
  vi.useRealTimers()
  queue.clear()

  for (let n = 0; n < 6; n++) queue.add({ title: `T${n}` })
  queue.add({ id: queue.toasts.value[0]!.id, title: 'changed' })
  // `T5` pushed out `T0`, so the first toast was `T1`, and reusing its id changes it in place.
  expect(queue.toasts.value.map(({ title }) => title)).toEqual(['changed', 'T2', 'T3', 'T4', 'T5'])
  queue.add({ title: 'Waits', duration: 0 })
  for (let n = 6; n < 12; n++) queue.add({ title: `T${n}` })
  // `Waits` has no time limit, so the later toasts push out `T2` to `T7` around it.
  expect(queue.toasts.value.map(({ title }) => title)).toEqual(['Waits', 'T8', 'T9', 'T10', 'T11'])
  wrapper.unmount()
})

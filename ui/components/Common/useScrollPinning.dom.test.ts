/*
 * Drives `useScrollPinning` with synthetic events on a detached element, comparing a scroll after
 * a mere pointer move with one after a wheel turn.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { type ScrollPinning, useScrollPinning } from './useScrollPinning.ts'

test('only scrolling by the person unpins the view, not a resize while the pointer moves', async () => {
  let pinning!: ScrollPinning
  const place = { note: vi.fn(), keep: vi.fn() }
  const view = mount({
    setup() {
      pinning = useScrollPinning(32, place)
      return () => null
    },
  })
  const scroller = document.createElement('div')
  Object.defineProperties(scroller, { scrollHeight: { value: 900 }, clientHeight: { value: 100 } })
  pinning.scrollRef.value = scroller
  // The watcher on `scrollRef` runs in a microtask. Until then no listeners are bound and the
  // events below would be lost.
  await Promise.resolve()
  const scrollTo = (top: number) => {
    scroller.scrollTop = top
    scroller.dispatchEvent(new Event('scroll'))
  }
  scroller.dispatchEvent(new PointerEvent('pointermove', { pointerType: 'mouse' }))
  // Content that grows now must not move what is under the pointer.
  expect(place.note).toHaveBeenCalledOnce()
  // This leaves 900 - 300 - 100 = 500 px below, far over the threshold of 32, so only the missing
  // scroll intent keeps it pinned.
  scrollTo(300)
  expect(pinning.isPinned.value).toBe(true)
  scroller.dispatchEvent(new WheelEvent('wheel', { deltaY: 20 }))
  scrollTo(320)
  expect(pinning.isPinned.value).toBe(false)
  view.unmount()
})

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import { useKeptPlaces } from './useKeptPlaces.ts'

beforeEach(() => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] }))
afterEach(() => vi.useRealTimers())

test('rows stay where they are under a hand, also where it set out for the place that one had before', () => {
  const lists = shallowRef<Record<string, string>>({ pinned: '', others: 'abc' })
  const isInSight = shallowRef(true)
  const scope = effectScope()
  const { built, handlers } = scope.run(() =>
    useKeptPlaces(
      () => isInSight.value,
      keep => Object.entries(lists.value).map(([name, ids]) => keep(name, [...ids], id => id).join('')),
    ),
  )!
  const shown = () => built.value.join(' ')
  const change = (pinned: string, others: string) => {
    lists.value = { pinned, others }
    return shown()
  }
  const moveHand = () => {
    handlers.pointermoveCapture()
    return shown()
  }
  const leave = () => {
    handlers.pointerleave()
    vi.advanceTimersByTime(1100)
    return shown()
  }

  expect(change('', 'bac')).toBe(' bac')
  expect(change('', 'abc')).toBe(' abc')
  vi.advanceTimersByTime(2000)
  moveHand()
  expect(change('', 'cab')).toBe(' abc')
  // What is new stands where it moves none of the others; what was there goes where one puts it.
  expect(change('', 'ncab')).toBe(' abcn')
  vi.advanceTimersByTime(2000)
  expect(change('b', 'nca')).toBe('b acn')
  // What goes leaves a gap only once the hand has gone, unless it was told to go from here.
  expect(change('b', 'nc')).toBe('b acn')
  handlers.pointerdownCapture()
  expect(change('b', 'nc')).toBe('b cn')
  expect(leave()).toBe('b nc')

  // Nobody misses a row while they work elsewhere, however busily.
  vi.advanceTimersByTime(2000)
  window.dispatchEvent(new Event('pointermove'))
  window.dispatchEvent(new Event('keydown'))
  expect(change('b', 'mnc')).toBe('b mnc')
  // Who comes right after a change goes to where a row was before.
  vi.advanceTimersByTime(200)
  expect(moveHand()).toBe('b ncm')
  // A hand that lies still among the rows has no use for their places.
  vi.advanceTimersByTime(10_100)
  expect(shown()).toBe('b mnc')
  // By then they see the new places, and go to those.
  vi.advanceTimersByTime(700)
  expect(moveHand()).toBe('b mnc')

  // Out of sight nothing moves either, until somebody has seen it again.
  isInSight.value = false
  leave()
  change('b', 'xc')
  isInSight.value = true
  expect(shown()).toBe('b mncx')
  vi.advanceTimersByTime(700)
  expect(moveHand()).toBe('b mncx')
  expect(leave()).toBe('b xc')
  scope.stop()
})

test('what people make themselves has its place from the first moment, and the others keep theirs', () => {
  const ids = shallowRef('abc')
  const scope = effectScope()
  const { built, handlers } = scope.run(() =>
    useKeptPlaces(
      () => true,
      keep =>
        keep('', [...ids.value], id => id, {
          placesNew: true,
          isRenamed: (gone, id) => gone.toUpperCase() === id,
        }).join(''),
    ),
  )!
  expect(built.value).toBe('abc')
  vi.advanceTimersByTime(2000)
  handlers.pointermoveCapture()
  ids.value = 'canb'
  expect(built.value).toBe('anbc')
  ids.value = 'Ncab'
  expect(built.value).toBe('aNbc')

  // What they chose in a dialog that opened from here shows as soon as the hand has left.
  const dialog = document.body.appendChild(document.createElement('div'))
  dialog.role = 'dialog'
  handlers.pointerdownCapture()
  handlers.pointerleave()
  vi.advanceTimersByTime(2000)
  dialog.dispatchEvent(new Event('pointerdown', { bubbles: true }))
  ids.value = 'cabN'
  expect(built.value).toBe('cabN')
  dialog.remove()
  scope.stop()
})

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
    window.dispatchEvent(new Event('pointermove'))
    return shown()
  }

  expect(shown()).toBe(' abc')
  vi.advanceTimersByTime(2000)
  moveHand()
  expect(change('', 'cab')).toBe(' abc')
  // What is new would move the others; what was there goes where one puts it.
  expect(change('', 'ncab')).toBe(' abc')
  expect(change('b', 'nca')).toBe('b ac')
  // What goes leaves a gap only once the hand rests, unless it was told to go from here.
  expect(change('b', 'nc')).toBe('b ac')
  handlers.pointerdownCapture()
  expect(change('b', 'nc')).toBe('b c')
  vi.advanceTimersByTime(2600)
  expect(shown()).toBe('b nc')

  vi.advanceTimersByTime(200)
  expect(moveHand()).toBe('b c')
  vi.advanceTimersByTime(2600)
  expect(shown()).toBe('b nc')
  vi.advanceTimersByTime(400)
  expect(moveHand()).toBe('b nc')

  vi.advanceTimersByTime(2600)
  expect(change('b', 'c')).toBe('b c')
  vi.advanceTimersByTime(200)
  expect(moveHand()).toBe('b nc')
  vi.advanceTimersByTime(2600)
  expect(shown()).toBe('b c')
  change('b', 'nc')
  vi.advanceTimersByTime(400)
  moveHand()

  // Nobody goes anywhere within a word.
  const type = () => {
    window.dispatchEvent(new KeyboardEvent('keydown', { key: 'a' }))
    return shown()
  }
  expect(change('b', 'cn')).toBe('b nc')
  expect(type()).toBe('b nc')
  vi.advanceTimersByTime(120)
  expect(type()).toBe('b cn')

  isInSight.value = false
  shown()
  isInSight.value = true
  expect(change('', 'xyz')).toBe(' xyz')
  expect(change('', 'wxyz')).toBe(' wxyz')
  scope.stop()
})

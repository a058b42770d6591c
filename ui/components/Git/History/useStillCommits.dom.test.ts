import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { defineComponent, nextTick, ref } from 'vue'
import { doInTurn } from '@/store/git/orders-in-turn.ts'
import { useStillCommits } from './useStillCommits.ts'

beforeEach(() => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] }))
afterEach(() => vi.useRealTimers())

test('a commit that comes by itself waits for the hand among the others, and what the person does shows at once', async () => {
  const history = ref('ba')
  const branch = ref('main')
  let list!: ReturnType<typeof useStillCommits>
  const pane = mount(
    defineComponent(() => {
      list = useStillCommits({
        rows: () => [...history.value].map(key => ({ key })),
        place: () => branch.value,
        cwd: () => '/shop',
      })
      return () => null
    }),
  )
  const read = (now: string) => {
    history.value = now
    return shown()
  }
  const shown = () => list.rows.value.map(({ key }) => key).join('')
  vi.advanceTimersByTime(5000)
  expect(read('cba')).toBe('cba')
  // It set out before that.
  vi.advanceTimersByTime(300)
  list.handlers.pointermoveCapture()
  expect(shown()).toBe('ba')
  list.handlers.pointerleave()
  vi.advanceTimersByTime(1000)
  expect(shown()).toBe('cba')

  vi.advanceTimersByTime(700)
  list.handlers.pointermoveCapture()
  expect(read('dcba')).toBe('cba')
  // An older one at the end moves none of them, and whoever asks for more sees it.
  expect(read('dcba0')).toBe('cba0')
  expect(read('edcba01')).toBe('cba01')

  let end!: () => void
  const commit = doInTurn('/shop', () => new Promise<void>(done => (end = done)))
  await nextTick()
  vi.advanceTimersByTime(60_000)
  list.handlers.pointermoveCapture()
  end()
  await commit
  expect(read('ecba0')).toBe('ecba0')
  vi.advanceTimersByTime(5000)
  expect(read('fecba0')).toBe('ecba0')
  branch.value = 'docs'
  expect(read('21')).toBe('21')
  pane.unmount()
})

/*
 * Changes the files of a mounted list while a pointer is over it, and checks the order of the rows
 * after each change. The rows go through the real section builders, so the test covers both what
 * `shown` holds and how `late` places it in the tree.
 */
import type { GitWorktreeChange } from '@shared/contract/git.ts'
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { defineComponent, nextTick, ref } from 'vue'
import { buildChangeSectionItems, buildGitChangeSections } from '@/model/git/change-sections.ts'
import { useStillChanges } from './useStillChanges.ts'

beforeEach(() => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] }))
afterEach(() => vi.useRealTimers())

test('what an agent does to the files leaves each row where it is while a hand is there', async () => {
  const files = ref(['b.js', 'src/d.js'])
  const change = (path: string) =>
    ({ path, additions: 1, deletions: 0, conflictStatus: null }) as GitWorktreeChange
  let still!: ReturnType<typeof useStillChanges>
  const list = ref(document.body.appendChild(document.createElement('div')))
  const pane = mount(
    defineComponent(() => {
      still = useStillChanges({
        list,
        changes: () => ({ staged: [], unstaged: files.value.map(change) }),
        cwd: () => '/shop',
      })
      return () => null
    }),
  )
  const rows = () => {
    const { staged, unstaged } = still.shown.value
    const view = { collapsedSections: new Set<never>(), expandedIds: {}, late: still.late.value }
    return buildChangeSectionItems(buildGitChangeSections(staged, unstaged), view).flatMap(item =>
      item.kind === 'change' ? item.row.node.label : [],
    )
  }
  await nextTick()
  vi.advanceTimersByTime(5000)
  list.value.dispatchEvent(new Event('pointermove'))
  // The event on the list says that the pointer is over it, and the handler tells the hand
  // tracking the same. Rows are held only if both know.
  still.handlers.pointermoveCapture()

  files.value = ['a.js', 'b.js', 'src/c.js', 'src/d.js']
  // Known files keep their places and new ones follow. `src/c.js` is late, so it gets a row of its
  // own instead of moving `d.js` within `src`.
  expect(rows()).toEqual(['src', 'd.js', 'b.js', 'a.js', 'src/c.js'])
  files.value = ['a.js', 'src/c.js', 'src/d.js']
  expect(rows()).toEqual(['src', 'd.js', 'b.js', 'a.js', 'src/c.js'])
  // A pointer that only lies there keeps nothing in the list that has gone.
  vi.advanceTimersByTime(10_000)
  // The hand has rested, so `b.js` goes, but the pointer is still over the list and the late files
  // stay below.
  expect(rows()).toEqual(['src', 'd.js', 'a.js', 'src/c.js'])
  list.value.dispatchEvent(new Event('pointerleave'))
  // Leaving counts only after these 1000 ms; then `late` is emptied and `c.js` joins its folder.
  vi.advanceTimersByTime(1000)
  expect(rows()).toEqual(['src', 'c.js', 'd.js', 'a.js'])
  pane.unmount()
})

/*
 * Plays presses on a list of five files that closes up after each one, and checks which file each
 * press takes. Every press builds a fresh button at a fixed height whose own click takes the file
 * now lying there, while `lead` takes the one the hand was going for. Both end in `take`, so
 * `done` shows which of them won.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick, ref, shallowRef } from 'vue'
import { useMeantRow } from './useMeantRow.ts'

const HEIGHT = 20
afterEach(() => vi.useRealTimers())

/** Each step: after so many ms, a press on the row at this place. Who is pressed goes from the list. */
test.each([
  ['the next file, sooner than it can be seen that it moved', [[300, 1]], ['a', 'b']],
  [
    'the next ones at the same speed',
    [
      [400, 1],
      [600, 2],
      [600, 3],
    ],
    ['a', 'b', 'c', 'd'],
  ],
  ['what has been there for a while', [[900, 1]], ['a', 'c']],
  [
    'the files that come to the place where the hand stays, and the folder after them only once it was seen',
    [
      [400, 0],
      [900, 0],
      [900, 0],
      [900, 0],
      [300, 0],
      [1500, 0],
    ],
    ['a', 'b', 'c', 'd', 'e'],
  ],
] as const)('a press takes %s', async (_, steps, taken) => {
  vi.useFakeTimers({ now: performance.now() })
  const scope = effectScope()
  const files = shallowRef(['a', 'b', 'c', 'd', 'e'])
  const list = ref(document.body.appendChild(document.createElement('div')))
  const done: string[] = []
  function take(file: string): void {
    done.push(file)
    files.value = files.value.filter(other => other !== file)
  }
  scope.run(() =>
    useMeantRow({
      list,
      rows: () => files.value.map((item, index) => ({ item, top: index * HEIGHT })),
      rowHeight: () => HEIGHT,
      changes: () => files.value,
      keyOf: file => file,
      lead: (file, command) => command === 'stage' && take(file),
    }),
  )
  // The added first step takes `a` at once, which moves the others up. A press at place 1 after
  // 300 ms lies on `c` but takes `b`, since the old layout counts for 500 ms; after 900 ms it
  // takes `c`.
  for (const [ms, place] of [[0, 0], ...steps]) {
    await vi.advanceTimersByTimeAsync(ms!)
    const row = list.value.appendChild(document.createElement('div'))
    row.setAttribute('role', 'treeitem')
    const button = row.appendChild(document.createElement('button'))
    button.dataset.tipCommand = 'stage'
    // This may be undefined: at the last step of the second case only `d` and `e` are left, so
    // place 3 is empty and `d` can only come through `lead`.
    const found = files.value[place!]!
    // The other label is what stops a resting hand. In the last case `d` goes at 2200 ms, presses
    // on `e` at 3100 and 3400 ms do nothing, and the one at 4900 ms takes it.
    button.setAttribute('aria-label', found === 'e' ? 'Stage folder' : 'Stage file')
    button.getBoundingClientRect = () => new DOMRect(0, place! * HEIGHT, HEIGHT, HEIGHT)
    button.addEventListener('click', () => take(found))
    for (const type of ['pointerdown', 'click']) {
      const event = new MouseEvent(type, { bubbles: true, detail: 1, clientY: place! * HEIGHT + 5 })
      // The composable compares this stamp with `performance.now()`, so both have to come from the
      // fake clock.
      Object.defineProperty(event, 'timeStamp', { value: performance.now() })
      button.dispatchEvent(event)
    }
    await nextTick()
  }
  expect(done).toEqual(taken)
  scope.stop()
})

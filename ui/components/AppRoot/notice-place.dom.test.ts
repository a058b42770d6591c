import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { findNoticePlace, type NoticePlace, useRoomFromNotices } from './notice-place.ts'

const TOP = { center: 720, top: 80 }
const RIGHT = { center: 1144, top: 80 }
/** Left, top, width and height in a window of 1440 × 900. */
const COMMIT = [412, 84, 500, 60]
const PROMPT = [940, 810, 450, 24]
const FILE = [400, 90, 1000, 780]
const CHANGES = [730, 80, 700, 360]

function show(boxes: number[][], html: string): Element[] {
  vi.stubGlobal('innerWidth', 1440)
  vi.stubGlobal('innerHeight', 900)
  document.body.innerHTML = html
  const elements = [...document.body.children]
  elements.forEach((element, index) => {
    element.checkVisibility = () => true
    element.getBoundingClientRect = () => new DOMRect(...boxes[index]!)
  })
  return elements
}

test('toasts cover rows rather than an element that waits for the person', () => {
  const rows = Array.from({ length: 4 }, () => [0, 160, 1440, 740])
  const elements = show([COMMIT, ...rows], '<p></p>' + '<button></button>'.repeat(rows.length))
  expect(findNoticePlace(1, null, null)).toEqual(TOP)
  const scope = effectScope()
  scope.run(() => useRoomFromNotices(() => elements[0]!))
  expect(findNoticePlace(1, null, TOP)).toEqual({ center: 720, top: 144 })
  scope.stop()
  expect(findNoticePlace(1, null, TOP)).toEqual(TOP)
})

test.each<[name: string, fields: number[][], buttons: number[][], last: NoticePlace | null, NoticePlace]>([
  ['at the top', [PROMPT], [], null, TOP],
  ['below a field', [COMMIT], [], null, { center: 720, top: 144 }],
  ['beside buttons', [COMMIT, PROMPT], [CHANGES], null, { center: 296, top: 144 }],
  ['below the first lines of a large text field', [FILE], [], null, { center: 720, top: 336 }],
  ['at their last position', [PROMPT], [], RIGHT, RIGHT],
  [
    'not at their last position if a field there has the focus',
    [CHANGES],
    [],
    RIGHT,
    { center: 296, top: 80 },
  ],
  ['over buttons rather than a field', [FILE], [[0, 330, 1440, 570]], null, { center: 720, top: 336 }],
])('toasts are placed %s', (_, fields, buttons, last, expected) => {
  const html = '<textarea></textarea>'.repeat(fields.length) + '<button></button>'.repeat(buttons.length)
  const elements = show([...fields, ...buttons], html)
  expect(findNoticePlace(1, elements[0]!, last)).toEqual(expected)
})

import { expect, test, vi } from 'vitest'
import { findNoticePlace, type NoticePlace } from './notice-place.ts'

const ORDER: readonly NoticePlace[] = ['top', 'corner', 'middle']
/** Left, top, width, height, in a window of 1440 by 900. */
const COMMIT = [412, 84, 500, 60]
const PROMPT = [940, 810, 450, 24]
const FILE = [400, 90, 1000, 780]
const LIST = [400, 350, 300, 24]
const QUESTION = [465, 370, 510, 145]

test.each<[boxes: number[][], seen: NoticePlace]>([
  [[PROMPT], 'top'],
  [[COMMIT], 'corner'],
  [[COMMIT, PROMPT], 'middle'],
  [[FILE], 'corner'],
  // Where each has a field, at least not over the one that is written in.
  [[COMMIT, PROMPT, LIST], 'corner'],
  [[COMMIT, PROMPT, QUESTION], 'corner'],
])('messages lie over no field and no question: %j', (boxes, seen) => {
  vi.stubGlobal('innerWidth', 1440)
  vi.stubGlobal('innerHeight', 900)
  document.body.innerHTML = boxes
    .map(box => (box === QUESTION ? '<div role="dialog"></div>' : '<textarea></textarea>'))
    .join('')
  const fields = [...document.body.children]
  fields.forEach((field, index) => {
    field.checkVisibility = () => true
    field.getBoundingClientRect = () => new DOMRect(...boxes[index]!)
  })
  expect(findNoticePlace(ORDER, fields[0]!)).toBe(seen)
})

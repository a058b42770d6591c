import { expect, test, vi } from 'vitest'
import { findNoticePlace, type NoticePlace } from './notice-place.ts'

const ORDER: readonly NoticePlace[] = ['top', 'corner', 'middle']
/** Left, top, width, height, in a window of 1440 by 900. */
const COMMIT = [412, 84, 500, 60]
const PROMPT = [940, 810, 450, 24]
const FILE = [400, 90, 1000, 780]
const LIST = [400, 350, 300, 24]

test.each<[boxes: number[][], seen: NoticePlace]>([
  [[PROMPT], 'top'],
  [[COMMIT], 'corner'],
  [[COMMIT, PROMPT], 'middle'],
  [[FILE], 'corner'],
  // Where each has a field, at least not over the one that is written in.
  [[COMMIT, PROMPT, LIST], 'corner'],
])('messages lie over no field: %j', (boxes, seen) => {
  vi.stubGlobal('innerWidth', 1440)
  vi.stubGlobal('innerHeight', 900)
  document.body.innerHTML = boxes.map(() => '<textarea></textarea>').join('')
  const fields = [...document.querySelectorAll('textarea')]
  fields.forEach((field, index) => {
    field.checkVisibility = () => true
    field.getBoundingClientRect = () => new DOMRect(...boxes[index]!)
  })
  expect(findNoticePlace(ORDER, fields[0]!)).toBe(seen)
})

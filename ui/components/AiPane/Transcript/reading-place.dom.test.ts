/*
 * Checks that the reading place corrects the scroll position when content above the visible lines
 * grows, but leaves it alone after the person has scrolled. Positions are computed from `height`
 * and `scrollTop`, so the test controls the layout.
 */
import { expect, test } from 'vitest'
import { createReadingPlace } from './reading-place.ts'

test('the visible lines stay in place when an element above them grows, and scrolling still works', () => {
  const scroller = document.body.appendChild(document.createElement('div'))
  // Like an element with `display: contents`, the wrapper has no size and no position.
  scroller.innerHTML = '<div><p></p><p></p></div>'
  const [above, read] = scroller.querySelectorAll('p')
  let height = 56
  const place = (element: Element, top: () => number, bottom: () => number) =>
    Object.assign(element, {
      getBoundingClientRect: () => ({ top: top(), bottom: bottom() }),
      getClientRects: () => [1],
    })
  const edge = () => height - scroller.scrollTop
  place(
    scroller,
    () => 0,
    () => 100,
  )
  Object.assign(scroller.firstElementChild!, { getClientRects: () => [] })
  place(above!, () => -scroller.scrollTop, edge)
  place(read!, edge, () => edge() + 1000)

  const reading = createReadingPlace()
  scroller.scrollTop = 56
  reading.note(scroller)
  // The lower paragraph was noted at 56 - 56 = 0 and now begins at 160 - 56 = 104. `keep` adds
  // these 104 px to 56, which gives 160.
  height = 160
  reading.keep(scroller)
  expect(scroller.scrollTop).toBe(160)
  scroller.scrollTop = 120
  reading.keep(scroller)
  expect(scroller.scrollTop).toBe(120)
  scroller.remove()
})

/*
 * Exercises the screenshot annotation model: shapes, pen strokes and text are added to an 800 by
 * 600 document, then hit-tested, cropped, resized, erased and simplified. The tests share one
 * empty document, which works only as long as the operations return a new document and leave their
 * input alone.
 */
import { expect, test } from 'vitest'
import {
  addPenAnnotation,
  addShapeAnnotation,
  addTextAnnotation,
  createAnnotationDocument,
  resizeAnnotation,
  setAnnotationCrop,
  type ShapeAnnotation,
  shapeRect,
  type TextAnnotation,
} from './annotation-document.ts'
import { eraseAnnotationsAt, hitTestAnnotation } from './annotation-hit-test.ts'
import { simplifyPenPoints } from './pen-strokes.ts'

const empty = createAnnotationDocument(800, 600)
const box = (fill: string | null) =>
  addShapeAnnotation(empty, 'rect', { x: 100, y: 100 }, { x: 300, y: 300 }, { id: 'box', fill })

// The box's left edge is at x 100 and y 200 is halfway down, so only the distance to that edge
// matters: 88 is 12 px away, 87 and 113 are 13.
test.each([
  ['12 px outside', 88, null, true],
  ['13 px outside', 87, null, false],
  ['13 px inside an outline', 113, null, false],
  ['13 px inside a filled rectangle', 113, '#fff', true],
])('hit test of a rectangle: %s', (_, x, fill, isHit) => {
  expect(hitTestAnnotation(box(fill).annotations, { x, y: 200 }) !== null).toBe(isHit)
})

test('a crop is limited to the image, and dropped if it is too small', () => {
  const crop = (x: number, y: number, width: number, height: number) =>
    setAnnotationCrop(empty, { x, y, width, height }).crop
  // Negative sizes reach back from the start, to 700..900 by 500..700; the image ends at 800 by
  // 600, which leaves 100 by 100.
  expect(crop(900, 700, -200, -200)).toEqual({ x: 700, y: 500, width: 100, height: 100 })
  expect([crop(10, 10, 3, 100), crop(900, 700, 50, 50)]).toEqual([null, null])
})

test('a rectangle resized past its opposite corner is normalized, and the font size is limited', () => {
  // The south-east corner stays at 300, 300 while the north-west one passes it.
  const turned = resizeAnnotation(box(null), 'box', 'nw', { x: 400, y: 350 })
  expect(shapeRect(turned.annotations[0] as ShapeAnnotation)).toEqual({
    x: 300,
    y: 300,
    width: 100,
    height: 50,
  })
  const text = addTextAnnotation(empty, { x: 50, y: 50 }, ' Here ', { id: 'text' })
  const sizes = [
    { x: 9000, y: 9000 },
    { x: 0, y: 0 },
  ].map(
    point => (resizeAnnotation(text, 'text', 'text-corner', point).annotations[0] as TextAnnotation).fontSize,
  )
  expect(sizes).toEqual([256, 8])
})

test('a single point or blank text adds nothing, and the eraser removes every annotation at a point', () => {
  expect(addPenAnnotation(empty, [{ x: 1, y: 1 }]).annotations).toEqual([])
  expect(addTextAnnotation(empty, { x: 1, y: 1 }, '  ').annotations).toEqual([])
  // The arrow crosses the box's left edge at x 100, so the eraser touches both there.
  const two = addShapeAnnotation(box(null), 'arrow', { x: 0, y: 200 }, { x: 400, y: 200 })
  expect(eraseAnnotationsAt(two, { x: 100, y: 200 }).annotations).toEqual([])
  expect(two.annotations).toHaveLength(2)
})

test('simplifying a stroke keeps its corners', () => {
  // The outer points lie about 8.3 from the lines to the peak, well over the tolerance of 1.5.
  const stroke = [0, 10, 20, 30, 40].map(x => ({ x, y: x === 20 ? 30 : 0 }))
  expect(simplifyPenPoints(stroke, 1.5)).toEqual(stroke)
  const straight = stroke.map(({ x }) => ({ x, y: 0 }))
  expect(simplifyPenPoints(straight, 1.5)).toEqual([straight[0], straight[4]])
})

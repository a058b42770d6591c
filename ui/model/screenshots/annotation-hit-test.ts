/*
 * Decides which annotation or handle lies under a point of the image. Selecting and erasing share
 * one test by kind, with different tolerances: lines are measured by distance, texts by their
 * estimated box, and closed shapes by their outline or, if filled, their whole area. The handles
 * computed here are also the ones that get drawn, and their ids are what resizing in the document
 * module expects.
 */
import {
  type Annotation,
  type AnnotationDocument,
  cloneAnnotationDocument,
  type Point,
  type ShapeAnnotation,
  shapeRect,
  textBoxWidth,
} from './annotation-document.ts'

// How far from an annotation a click may be to hit it, in pixels of the image.
const HIT_TOLERANCE = 10
const HANDLE_TOLERANCE = 12
const ERASER_TOLERANCE = 14

export interface AnnotationHandle {
  id: string
  point: Point
}

const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y)
function distanceToSegment(point: Point, from: Point, to: Point): number {
  const dx = to.x - from.x
  const dy = to.y - from.y
  const square = dx * dx + dy * dy
  // Both ends coincide, so there is no direction to project on and the division below would fail.
  if (!square) return distance(point, from)
  // Position of the closest point along the segment, limited to its ends. From (0, 0) to (10, 0),
  // the point (13, 4) gives 1.3, cut to 1, and so a distance of 5 from the end.
  const part = Math.min(1, Math.max(0, ((point.x - from.x) * dx + (point.y - from.y) * dy) / square))
  return distance(point, { x: from.x + part * dx, y: from.y + part * dy })
}

function hitsShape(shape: ShapeAnnotation, point: Point, tolerance: number): boolean {
  // Half the stroke is added because a stroke extends equally to both sides of its path.
  const margin = tolerance + shape.strokeWidth / 2
  if (shape.kind === 'arrow') {
    const { x1, x2, y1, y2 } = shape
    return distanceToSegment(point, { x: x1, y: y1 }, { x: x2, y: y2 }) <= margin
  }
  const { height, width, x, y } = shapeRect(shape)
  if (shape.kind === 'ellipse') {
    const [a, b] = [width / 2, height / 2]
    // A flat ellipse would cause a division by zero, so it can't be hit.
    if (!a || !b) return false
    // Scaled by the radii, this is 0 at the centre and 1 on the outline. The margin is therefore
    // turned into a share of the smaller radius: 12 with radii 50 and 20 gives 0.6.
    const away = ((point.x - x - a) / a) ** 2 + ((point.y - y - b) / b) ** 2
    const band = margin / Math.min(a, b)
    return shape.fill ? away <= 1 + band : Math.abs(Math.sqrt(away) - 1) <= band
  }
  /** Distance to the nearest edge; negative outside the box. */
  const depth = Math.min(point.x - x, x + width - point.x, point.y - y, y + height - point.y)
  // With a margin of 12, a depth of -5 hits any box, while a depth of 20 hits only a filled one.
  return depth >= -margin && (!!shape.fill || depth <= margin)
}
function hits(annotation: Annotation, point: Point, tolerance: number): boolean {
  if (annotation.kind === 'pen') {
    const { points, width } = annotation
    // The first point has no predecessor and is paired with itself, which measures the distance to
    // that point.
    return points.some(
      (at, index) => distanceToSegment(point, points[index - 1] ?? at, at) <= tolerance + width / 2,
    )
  }
  if (annotation.kind !== 'text') return hitsShape(annotation, point, tolerance)
  // `y` is the baseline, so the box reaches one font size up from it.
  const { fontSize, x, y } = annotation
  return (
    point.x >= x - tolerance &&
    point.x <= x + textBoxWidth(annotation) + tolerance &&
    point.y >= y - fontSize - tolerance &&
    point.y <= y + tolerance
  )
}

export function hitTestAnnotation(
  annotations: readonly Annotation[],
  point: Point,
  filter: (annotation: Annotation) => boolean = () => true,
): Annotation | null {
  // Searches from the end, as the topmost annotation is last in the list.
  return annotations.findLast(one => filter(one) && hits(one, point, HIT_TOLERANCE)) ?? null
}
export function eraseAnnotationsAt(document: AnnotationDocument, point: Point): AnnotationDocument {
  const next = cloneAnnotationDocument(document)
  // Removes every annotation within reach, not just the topmost.
  next.annotations = next.annotations.filter(one => !hits(one, point, ERASER_TOLERANCE))
  return next
}

/** The points by which an annotation can be resized. */
export function annotationHandles(annotation: Annotation): AnnotationHandle[] {
  if (annotation.kind === 'pen') return []
  if (annotation.kind === 'text') {
    const { fontSize, x, y } = annotation
    // Lies a fifth of the font size below the baseline, where letters such as g reach.
    return [{ id: 'text-corner', point: { x: x + textBoxWidth(annotation), y: y + 0.2 * fontSize } }]
  }
  if (annotation.kind === 'arrow') {
    const { x1, x2, y1, y2 } = annotation
    return [
      { id: 'p1', point: { x: x1, y: y1 } },
      { id: 'p2', point: { x: x2, y: y2 } },
    ]
  }
  const { height, width, x, y } = shapeRect(annotation)
  // Shares of the box's width and height. The ids matter, because `resizeShape` reads the sides to
  // move from their letters.
  const places = { nw: [0, 0], n: [0.5, 0], ne: [1, 0], e: [1, 0.5], se: [1, 1], s: [0.5, 1], sw: [0, 1] }
  return Object.entries({ ...places, w: [0, 0.5] }).map(([id, [across, down]]) => ({
    id,
    point: { x: x + across! * width, y: y + down! * height },
  }))
}
export function nearestHandle(annotation: Annotation, point: Point): string | null {
  let best = HANDLE_TOLERANCE
  let found: string | null = null
  for (const handle of annotationHandles(annotation)) {
    const away = distance(point, handle.point)
    // The limit shrinks to the best distance so far. A tie goes to the later handle, so on a box
    // without any size 'w' is found.
    if (away > best) continue
    best = away
    found = handle.id
  }
  return found
}

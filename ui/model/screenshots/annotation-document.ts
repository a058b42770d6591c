/**
 * Holds the model of a screenshot's annotations and the operations that change it. Each operation
 * clones the document, changes the clone and returns it, so an earlier document can be kept and
 * shown again. Adding goes through one helper, and moving, resizing and restyling go through
 * another that finds the annotation by id. Shapes keep their two corners as drawn, and a
 * normalized box is computed from them where one is needed. Crops are limited to the image both
 * when they are set and when they are read.
 */
export interface Point {
  x: number
  y: number
}
/**
 * Width and height may be negative, as after dragging to the left or up, until `normalizeRect` has
 * turned the rectangle round.
 */
export interface Rect extends Point {
  width: number
  height: number
}
export interface PenAnnotation {
  id: string
  kind: 'pen'
  points: Point[]
  color: string
  width: number
}
/** The point is the start of the baseline. */
export interface TextAnnotation extends Point {
  id: string
  kind: 'text'
  text: string
  color: string
  fontSize: number
}
export type ShapeKind = 'rect' | 'ellipse' | 'arrow'
/** Spanned by two corners in any order. An arrow points from the first to the second. */
export interface ShapeAnnotation {
  id: string
  kind: ShapeKind
  x1: number
  y1: number
  x2: number
  y2: number
  color: string
  strokeWidth: number
  fill: string | null
}
export type Annotation = PenAnnotation | TextAnnotation | ShapeAnnotation

/** Coordinates are in image pixels. Documents are immutable: every change returns a new document. */
export interface AnnotationDocument {
  width: number
  height: number
  /** Null keeps the whole image. */
  crop: Rect | null
  /** In drawing order, the topmost last. */
  annotations: Annotation[]
}

/**
 * The cast on `fill` widens its type; otherwise `AnnotationStyle` would allow only null there.
 */
export const DEFAULT_ANNOTATION_STYLE = {
  color: '#f97316',
  strokeWidth: 4,
  fontSize: 28,
  fill: null as string | null,
}
export type AnnotationStyle = typeof DEFAULT_ANNOTATION_STYLE
/**
 * Smallest width and height of a crop, in image pixels.
 */
const MIN_CROP = 4
const clamp = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value))

/**
 * `randomUUID` exists only in secure contexts of a browser, so a random base-36 string takes its
 * place elsewhere.
 */
export const annotationId = (kind: Annotation['kind']): string =>
  `${kind}-${globalThis.crypto?.randomUUID?.() ?? Math.random().toString(36).slice(2)}`

/**
 * Keeps the covered area but makes the sizes positive: x 50 with width -20 becomes x 30 with width
 * 20.
 */
function normalizeRect({ x, y, width, height }: Rect): Rect {
  return {
    x: width < 0 ? x + width : x,
    y: height < 0 ? y + height : y,
    width: Math.abs(width),
    height: Math.abs(height),
  }
}
/** The bounding box of a shape, relative to an origin at `dx`, `dy`. */
export function shapeRect({ x1, x2, y1, y2 }: ShapeAnnotation, dx = 0, dy = 0): Rect {
  // The offset moves the box but not its size, which is the difference of the corners. Corners
  // (50, 40) and (10, 60) give x 10, y 40, width 40 and height 20.
  return normalizeRect({ x: x1 - dx, y: y1 - dy, width: x2 - x1, height: y2 - y1 })
}
/**
 * An estimate of 0.6 font sizes per character, which needs no canvas to measure. Five characters
 * at size 28 count as 84 pixels. Hit test, handle and resizing all use it and so agree with each
 * other.
 */
export const textBoxWidth = ({ fontSize, text }: Pick<TextAnnotation, 'text' | 'fontSize'>): number =>
  text.length * fontSize * 0.6

/**
 * Clamps both edges rather than position and size, so parts outside are cut off and not pushed
 * inside. In an image 100 wide, x -10 with width 50 becomes x 0 with width 40. A rectangle wholly
 * outside ends with a width or height of 0.
 */
function clampToImage(rect: Rect, { height, width }: AnnotationDocument): Rect {
  const { x, y, ...size } = normalizeRect(rect)
  const left = clamp(x, 0, width)
  const top = clamp(y, 0, height)
  return {
    x: left,
    y: top,
    width: clamp(x + size.width, 0, width) - left,
    height: clamp(y + size.height, 0, height) - top,
  }
}

export const createAnnotationDocument = (width: number, height: number): AnnotationDocument => ({
  width,
  height,
  crop: null,
  annotations: [],
})
/**
 * Copies the crop, each annotation and each pen point too. The functions below rely on this when
 * they push to the clone or replace its list.
 */
export function cloneAnnotationDocument(document: AnnotationDocument): AnnotationDocument {
  return {
    ...document,
    crop: document.crop && { ...document.crop },
    annotations: document.annotations.map(one =>
      one.kind === 'pen' ? { ...one, points: one.points.map(point => ({ ...point })) } : { ...one },
    ),
  }
}
/**
 * Clamps again, because a document can be built with a crop that never went through
 * `setAnnotationCrop`.
 */
export const annotationVisibleRect = (document: AnnotationDocument): Rect =>
  document.crop
    ? clampToImage(document.crop, document)
    : { x: 0, y: 0, width: document.width, height: document.height }

/**
 * Null adds nothing but still gives a new document, so a changed identity doesn't prove that
 * something was added.
 */
function withAdded(document: AnnotationDocument, added: Annotation | null): AnnotationDocument {
  const next = cloneAnnotationDocument(document)
  if (added) next.annotations.push(added)
  return next
}
export function addPenAnnotation(
  document: AnnotationDocument,
  points: readonly Point[],
  {
    id = annotationId('pen'),
    color = DEFAULT_ANNOTATION_STYLE.color,
    width = 4,
  }: Partial<Pick<PenAnnotation, 'id' | 'color' | 'width'>> = {},
): AnnotationDocument {
  // Copied so that the caller can go on using its own points without altering the annotation.
  const copied = points.map(({ x, y }) => ({ x, y }))
  return withAdded(document, points.length < 2 ? null : { id, kind: 'pen', points: copied, color, width })
}
export function addTextAnnotation(
  document: AnnotationDocument,
  { x, y }: Point,
  text: string,
  {
    id = annotationId('text'),
    color = DEFAULT_ANNOTATION_STYLE.color,
    fontSize = DEFAULT_ANNOTATION_STYLE.fontSize,
  }: Partial<Pick<TextAnnotation, 'id' | 'color' | 'fontSize'>> = {},
): AnnotationDocument {
  // Text of only whitespace adds no annotation, as it would be invisible.
  const trimmed = text.trim()
  return withAdded(document, trimmed ? { id, kind: 'text', x, y, text: trimmed, color, fontSize } : null)
}
export function addShapeAnnotation(
  document: AnnotationDocument,
  kind: ShapeKind,
  from: Point,
  to: Point,
  {
    id = annotationId(kind),
    color = DEFAULT_ANNOTATION_STYLE.color,
    strokeWidth = DEFAULT_ANNOTATION_STYLE.strokeWidth,
    fill = null,
  }: Partial<Pick<ShapeAnnotation, 'id' | 'color' | 'strokeWidth' | 'fill'>> = {},
): AnnotationDocument {
  // The corners aren't sorted, because their order holds the direction of an arrow.
  const corners = { x1: from.x, y1: from.y, x2: to.x, y2: to.y }
  return withAdded(document, {
    id,
    kind,
    ...corners,
    color,
    strokeWidth,
    fill: kind === 'arrow' ? null : fill,
  })
}

/** Sets the crop. Null removes it, and so does a rectangle that is too small to be intended. */
export function setAnnotationCrop(document: AnnotationDocument, rect: Rect | null): AnnotationDocument {
  // Clamping comes before the size test, so only the part inside the image counts. A crop 10 wide
  // that starts at x -8 keeps 2 pixels and is dropped.
  const crop = rect && clampToImage(rect, document)
  const isLargeEnough = crop && crop.width >= MIN_CROP && crop.height >= MIN_CROP
  return { ...cloneAnnotationDocument(document), crop: isLargeEnough ? crop : null }
}
export function removeAnnotation(document: AnnotationDocument, id: string): AnnotationDocument {
  const next = cloneAnnotationDocument(document)
  next.annotations = next.annotations.filter(one => one.id !== id)
  return next
}
/**
 * Replaces the annotation with this id by the result of `change` and keeps its place in the
 * drawing order. An unknown id gives an unchanged copy.
 */
function changeOne(
  document: AnnotationDocument,
  id: string,
  change: (annotation: Annotation) => Annotation,
): AnnotationDocument {
  const next = cloneAnnotationDocument(document)
  next.annotations = next.annotations.map(one => (one.id === id ? change(one) : one))
  return next
}
/**
 * The move isn't limited to the image, so an annotation may end up partly or wholly outside it.
 */
export function moveAnnotation(
  document: AnnotationDocument,
  id: string,
  dx: number,
  dy: number,
): AnnotationDocument {
  return changeOne(document, id, one => {
    if (one.kind === 'pen')
      return { ...one, points: one.points.map(({ x, y }) => ({ x: x + dx, y: y + dy })) }
    if (one.kind === 'text') return { ...one, x: one.x + dx, y: one.y + dy }
    return { ...one, x1: one.x1 + dx, y1: one.y1 + dy, x2: one.x2 + dx, y2: one.y2 + dy }
  })
}

/**
 * The handle is an id from `annotationHandles`. For a rectangle or ellipse its letters name the
 * sides that follow the pointer: 'nw' moves left and top, 'e' only the right side. An arrow moves
 * one end, and an unknown handle leaves it as it is.
 */
function resizeShape(shape: ShapeAnnotation, handle: string, { x, y }: Point): ShapeAnnotation {
  if (shape.kind === 'arrow') {
    if (handle === 'p1') return { ...shape, x1: x, y1: y }
    return handle === 'p2' ? { ...shape, x2: x, y2: y } : shape
  }
  // Sides are taken from the normalized box, because after drawing from right to left `x1` would
  // be the right side. Dragging a side past the opposite one swaps the corners again, which
  // `shapeRect` allows for.
  const box = shapeRect(shape)
  return {
    ...shape,
    x1: handle.includes('w') ? x : box.x,
    y1: handle.includes('n') ? y : box.y,
    x2: handle.includes('e') ? x : box.x + box.width,
    y2: handle.includes('s') ? y : box.y + box.height,
  }
}
export function resizeAnnotation(
  document: AnnotationDocument,
  id: string,
  handle: string,
  point: Point,
): AnnotationDocument {
  return changeOne(document, id, one => {
    if (one.kind === 'pen') return one
    if (one.kind !== 'text') return resizeShape(one, handle, point)
    // The font size grows with the distance from the start of the baseline to the pointer,
    // relative to the text's diagonal. Five characters at size 28 span 84 by 28, so a pointer 168
    // to the right and 56 below gives size 56. The lower limits of 1 keep the divisor above zero.
    const diagonal = Math.hypot(Math.max(1, textBoxWidth(one)), Math.max(1, one.fontSize))
    const drawn = Math.hypot(Math.max(1, point.x - one.x), Math.max(1, point.y - one.y))
    return { ...one, fontSize: clamp((one.fontSize * drawn) / diagonal, 8, 256) }
  })
}

export interface AnnotationPatch {
  color?: string
  width?: number
  strokeWidth?: number
  fill?: string | null
  text?: string
  fontSize?: number
}
/** Changes the style of an annotation. Properties that its kind doesn't have are ignored. */
function patchAnnotationStyle(annotation: Annotation, patch: AnnotationPatch): Annotation {
  const { color = annotation.color } = patch
  if (annotation.kind === 'pen') return { ...annotation, color, width: patch.width ?? annotation.width }
  if (annotation.kind === 'text') {
    const { fontSize = annotation.fontSize, text = annotation.text } = patch
    return { ...annotation, color, fontSize, text }
  }
  // Defaults replace only undefined, so a `fill` of null removes the filling while a missing one
  // keeps it. Arrows stay without a filling whatever the patch says.
  const { fill = annotation.fill, strokeWidth = annotation.strokeWidth } = patch
  return { ...annotation, color, strokeWidth, fill: annotation.kind === 'arrow' ? null : fill }
}
export const updateAnnotation = (
  document: AnnotationDocument,
  id: string,
  patch: AnnotationPatch,
): AnnotationDocument => changeOne(document, id, one => patchAnnotationStyle(one, patch))

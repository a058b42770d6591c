/*
 * Paints annotation documents onto a 2D canvas, for editing and for export. Both ways use the same
 * functions for pens, texts and shapes, which subtract an offset from all coordinates: zero while
 * editing, the corner of the crop on export. Editing also paints unfinished strokes, the crop's
 * shade and the selection, in that order, and an export contains none of these. Canvas settings
 * outlast a call, so the order in which styles are set and used matters.
 */
import {
  type Annotation,
  type AnnotationDocument,
  annotationVisibleRect,
  type PenAnnotation,
  type Rect,
  type ShapeAnnotation,
  shapeRect,
  type TextAnnotation,
} from './annotation-document.ts'
import { annotationHandles } from './annotation-hit-test.ts'
import { penPathCommands } from './pen-strokes.ts'

type Context = CanvasRenderingContext2D
const FRAME = '#38bdf8'
/**
 * Side length of the square drawn around a handle's point.
 */
const HANDLE = 10

function setStroke(context: Context, color: string, width: number): void {
  context.strokeStyle = color
  context.lineWidth = width
  context.lineJoin = 'round'
  context.lineCap = 'round'
}

function drawPen(context: Context, pen: Omit<PenAnnotation, 'id' | 'kind'>, dx = 0, dy = 0): void {
  // A single point makes no line, and the live pen may have no points at all.
  if (pen.points.length < 2) return
  setStroke(context, pen.color, pen.width)
  context.beginPath()
  // The offset has to be taken from the control points too, or curves would bend differently in a
  // cropped export.
  for (const command of penPathCommands(pen.points)) {
    const { x, y } = command.to
    if (command.type === 'quad')
      context.quadraticCurveTo(command.control.x - dx, command.control.y - dy, x - dx, y - dy)
    else if (command.type === 'move') context.moveTo(x - dx, y - dy)
    else context.lineTo(x - dx, y - dy)
  }
  context.stroke()
}
function drawText(context: Context, text: TextAnnotation, dx = 0, dy = 0): void {
  const [x, y] = [text.x - dx, text.y - dy]
  context.font = `600 ${text.fontSize}px sans-serif`
  context.textBaseline = 'alphabetic'
  context.textAlign = 'left'
  // The dark outline makes the text readable on any image.
  setStroke(context, 'rgba(0,0,0,0.65)', Math.max(2, text.fontSize / 8))
  // The outline is stroked first, because it is centred on the edges of the letters and would
  // cover part of the filling if it came later.
  context.strokeText(text.text, x, y)
  context.fillStyle = text.color
  context.fillText(text.text, x, y)
}
/**
 * Expects `drawShape` to have set colour and width of the stroke; only the fill style is set here.
 */
function drawArrow(
  context: Context,
  { color, strokeWidth, ...arrow }: ShapeAnnotation,
  dx: number,
  dy: number,
) {
  const [fromX, fromY, toX, toY] = [arrow.x1 - dx, arrow.y1 - dy, arrow.x2 - dx, arrow.y2 - dy]
  const length = Math.hypot(toX - fromX, toY - fromY)
  // Without a length there is no direction, and the divisions below would give NaN.
  if (!length) return
  const [alongX, alongY] = [(toX - fromX) / length, (toY - fromY) / length]
  // The head grows with the stroke but takes at most 90% of the length, so a short arrow keeps
  // some shaft. A stroke of 4 gives a head of 18, but on an arrow 10 long it is 9.
  const head = Math.min(12 + 1.5 * strokeWidth, 0.9 * length)
  const half = 8 + strokeWidth
  const [baseX, baseY] = [toX - alongX * head, toY - alongY * head]
  context.beginPath()
  context.moveTo(fromX, fromY)
  // The shaft ends at the base of the head, so its round, thick end doesn't stick out at the tip.
  context.lineTo(baseX, baseY)
  context.stroke()
  context.beginPath()
  context.moveTo(toX, toY)
  // (-alongY, alongX) is perpendicular to the arrow. For one pointing right, the two corners lie
  // `half` below and above the base.
  context.lineTo(baseX - alongY * half, baseY + alongX * half)
  context.lineTo(baseX + alongY * half, baseY - alongX * half)
  context.closePath()
  context.fillStyle = color
  context.fill()
}
function drawShape(context: Context, shape: ShapeAnnotation, dx = 0, dy = 0): void {
  setStroke(context, shape.color, shape.strokeWidth)
  if (shape.kind === 'arrow') {
    drawArrow(context, shape, dx, dy)
    return
  }
  const { height, width, x, y } = shapeRect(shape, dx, dy)
  context.beginPath()
  if (shape.kind === 'rect') context.rect(x, y, width, height)
  else context.ellipse(x + width / 2, y + height / 2, width / 2, height / 2, 0, 0, 2 * Math.PI)
  // Filled before it is stroked, so the filling doesn't cover the inner half of the outline.
  if (shape.fill) {
    context.fillStyle = shape.fill
    context.fill()
  }
  context.stroke()
}
function drawAnnotations(context: Context, document: AnnotationDocument, dx = 0, dy = 0): void {
  // List order is paint order: later annotations cover earlier ones.
  for (const one of document.annotations)
    if (one.kind === 'pen') drawPen(context, one, dx, dy)
    else if (one.kind === 'text') drawText(context, one, dx, dy)
    else drawShape(context, one, dx, dy)
}

function dashed(context: Context, { height, width, x, y }: Rect, lineWidth: number, dashes: number[]): void {
  context.strokeStyle = FRAME
  context.lineWidth = lineWidth
  context.setLineDash(dashes)
  context.strokeRect(x, y, width, height)
  // Dashes are part of the canvas state, and the handles and later strokes would be dashed without
  // this reset.
  context.setLineDash([])
}
function drawCropOverlay(context: Context, document: AnnotationDocument): void {
  const rect = annotationVisibleRect(document)
  const { height, width, x, y } = rect
  // Four strips shade the outside without overlapping, which would darken the corners twice. For
  // an image of 100 by 80 and a crop of 50 by 30 at (10, 20) they measure 100×20 above, 100×30
  // below, 10×30 left and 40×30 right.
  context.fillStyle = 'rgba(0,0,0,0.35)'
  context.fillRect(0, 0, document.width, y)
  context.fillRect(0, y + height, document.width, document.height - y - height)
  context.fillRect(0, y, x, height)
  context.fillRect(x + width, y, document.width - x - width, height)
  dashed(context, rect, 2, [8, 6])
}
function drawSelectionOverlay(context: Context, annotation: Annotation): void {
  const handles = annotationHandles(annotation)
  // Pens have no handles, so this must return before the first handle is read.
  if (annotation.kind === 'pen') return
  // For a text this is its only handle, the lower right corner. The box runs from one font size
  // above the baseline down to it, 33.6 high at size 28.
  const corner = handles[0]!.point
  const box =
    annotation.kind === 'text'
      ? {
          x: annotation.x,
          y: annotation.y - annotation.fontSize,
          width: corner.x - annotation.x,
          height: corner.y - annotation.y + annotation.fontSize,
        }
      : shapeRect(annotation)
  dashed(context, box, 1.5, [4, 3])
  // The stroke colour set by `dashed` still applies and gives the handles their border.
  context.lineWidth = 2
  context.fillStyle = '#ffffff'
  for (const { point } of handles) {
    const place = [point.x - HANDLE / 2, point.y - HANDLE / 2, HANDLE, HANDLE] as const
    context.fillRect(...place)
    context.strokeRect(...place)
  }
}

export interface AnnotationFrame {
  image: CanvasImageSource | null
  document: AnnotationDocument
  /**
   * This stroke and `liveShape` are painted above the document's annotations without belonging to
   * it.
   */
  livePen: Omit<PenAnnotation, 'id' | 'kind'>
  liveShape: ShapeAnnotation | null
  selected: Annotation | null
}
export function redrawAnnotations(context: Context, frame: AnnotationFrame): void {
  const { document, image, livePen, liveShape, selected } = frame
  if (!image) return
  // The image is stretched to the canvas, but annotations are drawn unscaled. They line up only if
  // the canvas has the size of the document.
  const { height, width } = context.canvas
  context.clearRect(0, 0, width, height)
  context.drawImage(image, 0, 0, width, height)
  drawAnnotations(context, document)
  drawPen(context, livePen)
  if (liveShape) drawShape(context, liveShape)
  if (document.crop) drawCropOverlay(context, document)
  if (selected) drawSelectionOverlay(context, selected)
}

/** Renders the cropped image with its annotations, without scaling. */
export function exportCanvasElement(
  document: AnnotationDocument,
  image: CanvasImageSource,
): HTMLCanvasElement {
  const { height, width, x, y } = annotationVisibleRect(document)
  // The parameter `document` hides the global one, hence `globalThis`.
  const canvas = globalThis.document.createElement('canvas')
  // Rounding could give 0, and a canvas without area can't hold an image.
  canvas.width = Math.max(1, Math.round(width))
  canvas.height = Math.max(1, Math.round(height))
  const context = canvas.getContext('2d')
  if (!context) throw new Error('Unable to export screenshot')
  context.drawImage(image, x, y, width, height, 0, 0, canvas.width, canvas.height)
  // The offset moves the crop's corner to the origin: with a crop at x 100, an annotation at x 120
  // lands at x 20.
  drawAnnotations(context, document, x, y)
  return canvas
}

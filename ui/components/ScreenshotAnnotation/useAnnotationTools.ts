/*
 * Runs the drawing tools as one gesture from pointer down over move to up. Pen strokes and shapes
 * grow in live values outside the document and are committed on release. Crop, move and resize
 * write each step straight into the document and add a single undo entry at the end. The eraser
 * commits on press, and the text tool hands over to the inline editor without leaving a gesture
 * behind.
 */
import { type Ref, ref, shallowRef } from 'vue'
import {
  addPenAnnotation,
  addShapeAnnotation,
  type Annotation,
  type AnnotationDocument,
  annotationId,
  type AnnotationStyle,
  moveAnnotation,
  type Point,
  resizeAnnotation,
  setAnnotationCrop,
  type ShapeAnnotation,
} from '@/model/screenshots/annotation-document.ts'
import { eraseAnnotationsAt } from '@/model/screenshots/annotation-hit-test.ts'
import { createPointSmoother, simplifyPenPoints } from '@/model/screenshots/pen-strokes.ts'
import type { AnnotationTool } from './annotation-tools.ts'
import type { AnnotationHistory } from './useAnnotationHistory.ts'
import type { AnnotationSelection } from './useAnnotationSelection.ts'
import type { InlineTextEditor } from './useInlineTextEditor.ts'

interface Gesture {
  start: Point
  /**
   * The document as it was at the press. Every drag step is computed from it, and it becomes the
   * undo entry.
   */
  before: AnnotationDocument
  smooth: (point: Point) => Point
  /** The dragged annotation, with its handle if it is being resized. */
  grabbed: { id: string; handle: string | null } | null
}
export interface AnnotationTools {
  tool: Ref<AnnotationTool>
  setTool: (tool: AnnotationTool) => void
  livePoints: Ref<readonly Point[]>
  liveShape: Ref<ShapeAnnotation | null>
  handlePointerDown: (point: Point) => void
  handlePointerMove: (point: Point) => void
  handlePointerUp: () => void
  selectAnnotation: (annotation: Pick<Annotation, 'id'>) => void
}

export function useAnnotationTools(
  history: AnnotationHistory,
  selection: AnnotationSelection,
  textEditor: InlineTextEditor,
  style: AnnotationStyle,
): AnnotationTools {
  const { state } = history
  const tool = ref<AnnotationTool>('pen')
  const livePoints = shallowRef<readonly Point[]>([])
  const liveShape = shallowRef<ShapeAnnotation | null>(null)
  let gesture: Gesture | null = null

  function setTool(next: AnnotationTool): void {
    tool.value = next
    // Only the select tool works with a selection, so a change to any other tool drops it.
    if (next !== 'select') selection.select(null)
  }
  function selectAnnotation({ id }: Pick<Annotation, 'id'>): void {
    selection.select(id)
    // Must be "select": any other tool would clear the selection just made.
    setTool('select')
  }
  function grab(point: Point): Gesture['grabbed'] {
    const handle = selection.handleAtPoint(point)
    // Handles of the selected annotation win over annotations at the same point. Otherwise a
    // handle covered by another annotation could not be dragged.
    if (handle) return { id: selection.selectedAnnotation.value!.id, handle }
    const found = selection.annotationAtPoint(point)
    // A press on an empty spot clears the selection and grabs nothing.
    selection.select(found?.id ?? null)
    return found && { id: found.id, handle: null }
  }

  return {
    tool,
    setTool,
    livePoints,
    liveShape,
    selectAnnotation,
    handlePointerDown(point) {
      gesture = { start: point, before: state.value, smooth: createPointSmoother(0.5), grabbed: null }
      const { color, fontSize, strokeWidth } = style
      if (tool.value === 'select') {
        gesture.grabbed = grab(point)
        return
      }
      selection.select(null)
      // The list is never empty during a pen stroke; the move handler recognises the stroke by
      // that.
      if (tool.value === 'pen') livePoints.value = [gesture.smooth(point)]
      else if (tool.value === 'text') {
        // Without a gesture, the move and release that follow this press do nothing.
        gesture = null
        textEditor.start({ id: null, ...point, text: '', color, fontSize })
      } else if (tool.value === 'eraser') history.commit(eraseAnnotationsAt(state.value, point))
      else if (tool.value !== 'crop') {
        // The shape starts with no size at the pressed point. Moves change only x2 and y2, so x1
        // and y1 stay where the press was.
        const { x, y } = point
        const corners = { x1: x, y1: y, x2: x, y2: y }
        const kind = tool.value
        liveShape.value = { id: annotationId(kind), kind, ...corners, color, strokeWidth, fill: null }
      }
    },
    handlePointerMove(point) {
      if (!gesture) return
      const { before, grabbed, smooth, start } = gesture
      // The distance is measured from the press, not from the last move. With a start at x = 10,
      // moves to 15 and 18 give 5 and 8, each applied to the unchanged document in `before`, so
      // steps don't add up. Dragging left or up gives negative values.
      const [dx, dy] = [point.x - start.x, point.y - start.y]
      if (livePoints.value.length) livePoints.value = [...livePoints.value, smooth(point)]
      else if (liveShape.value) liveShape.value = { ...liveShape.value, x2: point.x, y2: point.y }
      else if (tool.value === 'crop')
        state.value = setAnnotationCrop(before, { ...start, width: dx, height: dy })
      else if (grabbed)
        state.value = grabbed.handle
          ? resizeAnnotation(before, grabbed.id, grabbed.handle, point)
          : moveAnnotation(before, grabbed.id, dx, dy)
    },
    handlePointerUp() {
      if (!gesture) return
      const { before, grabbed } = gesture
      // The live values are copied before they are reset, since the commits below still need them.
      const points = livePoints.value
      const shape = liveShape.value
      gesture = null
      livePoints.value = []
      liveShape.value = null
      // A pen press without movement leaves one point and adds nothing.
      if (points.length > 1) {
        const { color, strokeWidth: width } = style
        history.commit(addPenAnnotation(state.value, simplifyPenPoints(points, 1.5), { color, width }))
      } else if (shape) {
        const { kind, x1, x2, y1, y2 } = shape
        // Drops a shape only if it is under 2 in both directions. A drag of 1 by 1 is ignored, but
        // one of 40 by 0 is kept, as a straight line may be.
        if (Math.abs(x2 - x1) < 2 && Math.abs(y2 - y1) < 2) return
        history.commit(addShapeAnnotation(state.value, kind, { x: x1, y: y1 }, { x: x2, y: y2 }, shape))
        selectAnnotation(shape)
      } else if (tool.value === 'crop' || grabbed) history.pushUndo(before)
    },
  }
}

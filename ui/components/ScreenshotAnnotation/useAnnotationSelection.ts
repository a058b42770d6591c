import { computed, type ComputedRef, type Ref, ref } from 'vue'
import type { Annotation, AnnotationDocument, Point } from '@/model/screenshots/annotation-document.ts'
import { hitTestAnnotation, nearestHandle } from '@/model/screenshots/annotation-hit-test.ts'

export interface AnnotationSelection {
  /** The selected annotation; null if there is none or it was removed. */
  selectedAnnotation: ComputedRef<Annotation | null>
  select: (id: string | null) => void
  /** Finds the annotation at a point. Pen strokes are left out: they are above all others and would always be found. */
  annotationAtPoint: (point: Point, tolerance?: number) => Annotation | null
  handleAtPoint: (point: Point, tolerance?: number) => string | null
}

export function useAnnotationSelection(state: Ref<AnnotationDocument>): AnnotationSelection {
  const selectedId = ref<string | null>(null)
  const selectedAnnotation = computed(
    () => state.value.annotations.find(({ id }) => id === selectedId.value) ?? null,
  )
  return {
    selectedAnnotation,
    select: id => (selectedId.value = id),
    annotationAtPoint: (point, tolerance = 8) =>
      hitTestAnnotation(state.value.annotations, point, tolerance, ({ kind }) => kind !== 'pen'),
    handleAtPoint: (point, tolerance) =>
      selectedAnnotation.value && nearestHandle(selectedAnnotation.value, point, tolerance),
  }
}

import { computed, type ComputedRef, type Ref, ref } from 'vue'
import type { Annotation, AnnotationDocument, Point } from '@/model/screenshots/annotation-document.ts'
import { hitTestAnnotation, nearestHandle } from '@/model/screenshots/annotation-hit-test.ts'

export interface AnnotationSelection {
  /** Null also once it was removed. */
  selectedAnnotation: ComputedRef<Annotation | null>
  select: (id: string | null) => void
  /** Strokes are drawn over everything, and would always be in the way. */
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

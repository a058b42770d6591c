import { computed, type ComputedRef, type Ref, ref } from 'vue'
import type { Annotation, AnnotationDocument, Point } from '@/model/screenshots/annotation-document.ts'
import { hitTestAnnotation, nearestHandle } from '@/model/screenshots/annotation-hit-test.ts'

export interface AnnotationSelection {
  /** The selected annotation; null if there is none or it was removed. */
  selectedAnnotation: ComputedRef<Annotation | null>
  select: (id: string | null) => void
  /** Ignores pen strokes, which are above all others and would always be hit. */
  annotationAtPoint: (point: Point) => Annotation | null
  handleAtPoint: (point: Point) => string | null
}

export function useAnnotationSelection(state: Ref<AnnotationDocument>): AnnotationSelection {
  const selectedId = ref<string | null>(null)
  const selectedAnnotation = computed(
    () => state.value.annotations.find(({ id }) => id === selectedId.value) ?? null,
  )
  return {
    selectedAnnotation,
    select: id => (selectedId.value = id),
    annotationAtPoint: point =>
      hitTestAnnotation(state.value.annotations, point, ({ kind }) => kind !== 'pen'),
    handleAtPoint: point => selectedAnnotation.value && nearestHandle(selectedAnnotation.value, point),
  }
}

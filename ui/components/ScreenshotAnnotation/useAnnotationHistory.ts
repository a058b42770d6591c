/*
 * Holds the current annotation document, a stack of former documents and a stack of undone ones. A
 * commit stores the current document before replacing it, and undo and redo move documents between
 * the stacks. The refs are shallow, so watchers notice a change only when a new value is assigned.
 */
import { computed, type ComputedRef, type Ref, shallowRef } from 'vue'
import { type AnnotationDocument, createAnnotationDocument } from '@/model/screenshots/annotation-document.ts'

export interface AnnotationHistory {
  state: Ref<AnnotationDocument>
  canUndo: ComputedRef<boolean>
  canRedo: ComputedRef<boolean>
  commit: (next: AnnotationDocument) => void
  /** Adds an undo step after a change that was already applied, such as a drag. `before` is the former document. */
  pushUndo: (before: AnnotationDocument) => void
  undo: () => void
  redo: () => void
  reset: (width: number, height: number) => void
  clearAnnotations: () => void
}

/** Undo history. Documents are never mutated, so they can be stored without copies. */
export function useAnnotationHistory(): AnnotationHistory {
  const state = shallowRef(createAnnotationDocument(1, 1))
  const undoStack = shallowRef<readonly AnnotationDocument[]>([])
  const redoStack = shallowRef<readonly AnnotationDocument[]>([])
  function pushUndo(before: AnnotationDocument): void {
    undoStack.value = [...undoStack.value, before]
    // After a new change, the undone documents no longer follow from the current one, so redo must
    // not bring them back.
    redoStack.value = []
  }
  function commit(next: AnnotationDocument): void {
    pushUndo(state.value)
    state.value = next
  }
  // Serves both directions. With A and B on the undo stack and C shown, undo shows B, leaves A and
  // puts C on the redo stack. If `from` is empty, nothing changes.
  function step(from: Ref<readonly AnnotationDocument[]>, to: Ref<readonly AnnotationDocument[]>): void {
    const next = from.value.at(-1)
    if (!next) return
    from.value = from.value.slice(0, -1)
    to.value = [...to.value, state.value]
    state.value = next
  }
  return {
    state,
    canUndo: computed(() => undoStack.value.length > 0),
    canRedo: computed(() => redoStack.value.length > 0),
    commit,
    pushUndo,
    undo: () => step(undoStack, redoStack),
    redo: () => step(redoStack, undoStack),
    reset(width, height) {
      state.value = createAnnotationDocument(width, height)
      undoStack.value = []
      redoStack.value = []
    },
    // Removes the crop as well, and can be undone because it is a commit.
    clearAnnotations: () => commit({ ...state.value, crop: null, annotations: [] }),
  }
}

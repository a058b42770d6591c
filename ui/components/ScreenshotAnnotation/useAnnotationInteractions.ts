/*
 * Turns presses on an annotated screenshot into edits of its document. A pointer press or context
 * menu first finishes any open inline text edit, so typed text is in the document before the press
 * is evaluated. A press then reopens existing text under the text tool or goes on to the tools.
 * The context menu stores the annotation it hit, and the menu entries are computed from that.
 */
import type { DropdownMenuItem } from '@nuxt/ui'
import { computed, type ComputedRef, shallowRef } from 'vue'
import {
  addTextAnnotation,
  type Annotation,
  annotationId,
  type Point,
  removeAnnotation,
  type TextAnnotation,
  updateAnnotation,
} from '@/model/screenshots/annotation-document.ts'
import { hitTestAnnotation } from '@/model/screenshots/annotation-hit-test.ts'
import type { AnnotationHistory } from './useAnnotationHistory.ts'
import type { AnnotationSelection } from './useAnnotationSelection.ts'
import type { AnnotationTools } from './useAnnotationTools.ts'
import type { InlineTextEditor } from './useInlineTextEditor.ts'

export interface AnnotationInteractions {
  contextItems: ComputedRef<DropdownMenuItem[][]>
  commitInlineText: () => void
  handlePointerDown: (point: Point) => void
  handleDoubleClick: (point: Point) => void
  handleContextMenu: (point: Point) => void
  deleteAnnotation: (id: string) => void
}

export function useAnnotationInteractions(
  history: AnnotationHistory,
  selection: AnnotationSelection,
  textEditor: InlineTextEditor,
  tools: AnnotationTools,
): AnnotationInteractions {
  const { state } = history
  // Set by the context menu only; null after one on an empty spot, which leaves just "Undo" in the
  // menu.
  const pressed = shallowRef<Annotation | null>(null)

  function commitInlineText(): void {
    const edit = textEditor.commit()
    // The editor is closed by now even if the text was blank. A blank edit changes nothing, so
    // existing text keeps its old content.
    if (!edit) return
    const { color, fontSize, text } = edit
    // A new text gets its ID here because the same ID is needed to store it and then to select it.
    const id = edit.id ?? annotationId('text')
    history.commit(
      edit.id
        ? updateAnnotation(state.value, id, { text, fontSize, color })
        : addTextAnnotation(state.value, edit, text, { id, color, fontSize }),
    )
    tools.selectAnnotation({ id })
  }
  function editText(annotation: TextAnnotation): void {
    tools.selectAnnotation(annotation)
    textEditor.start(annotation)
  }
  function editTextAt(point: Point): boolean {
    const found = selection.annotationAtPoint(point)
    if (found?.kind === 'text') editText(found)
    return found?.kind === 'text'
  }
  const deleteAnnotation = (id: string) => history.commit(removeAnnotation(state.value, id))

  const contextItems = computed((): DropdownMenuItem[][] => {
    const target = pressed.value
    const undo: DropdownMenuItem = {
      label: 'Undo',
      icon: 'i-lucide-undo-2',
      disabled: !history.canUndo.value,
      onSelect: history.undo,
    }
    return [
      ...(target?.kind === 'text'
        ? [[{ label: 'Edit text', icon: 'i-lucide-type', onSelect: () => editText(target) }]]
        : []),
      [undo],
      ...(target
        ? [
            [
              {
                label: 'Delete',
                icon: 'i-lucide-trash-2',
                color: 'error' as const,
                onSelect: () => deleteAnnotation(target.id),
              },
            ],
          ]
        : []),
    ]
  })
  return {
    contextItems,
    commitInlineText,
    deleteAnnotation,
    handlePointerDown(point) {
      commitInlineText()
      // The tool is read after the commit, which switches to "select" if it stored text. So a
      // press beside an open, filled edit selects or drags, while one beside a blank edit starts
      // the next text.
      if (tools.tool.value !== 'text' || !editTextAt(point)) tools.handlePointerDown(point)
    },
    handleDoubleClick: editTextAt,
    handleContextMenu(point) {
      commitInlineText()
      // Tests without a filter, so pen strokes can be deleted from the menu although a normal
      // press can't select them.
      pressed.value = hitTestAnnotation(state.value.annotations, point)
    },
  }
}

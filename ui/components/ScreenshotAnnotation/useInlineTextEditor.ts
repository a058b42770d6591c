import { type Ref, shallowRef } from 'vue'

export interface InlineTextEdit {
  /** ID of the annotation whose text is edited; null for a new one. */
  id: string | null
  x: number
  y: number
  text: string
  color: string
  fontSize: number
}
export interface InlineTextEditor {
  editing: Ref<InlineTextEdit | null>
  start: (edit: InlineTextEdit) => void
  change: (part: Partial<InlineTextEdit>) => void
  /** Ends the edit and returns it. Returns null if the text is empty. */
  commit: () => InlineTextEdit | null
  cancel: () => void
}

export function useInlineTextEditor(): InlineTextEditor {
  const editing = shallowRef<InlineTextEdit | null>(null)
  return {
    editing,
    start: edit => (editing.value = { ...edit }),
    change(part) {
      if (editing.value) editing.value = { ...editing.value, ...part }
    },
    commit() {
      const edit = editing.value
      editing.value = null
      const text = edit?.text.trim()
      return edit && text ? { ...edit, text } : null
    },
    cancel: () => (editing.value = null),
  }
}

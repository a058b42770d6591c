import { type Ref, shallowRef } from 'vue'

/** A text while it is written. */
export interface InlineTextEdit {
  /** Null for a new one. */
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
  /** Ends it; null when there is nothing but blanks. */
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

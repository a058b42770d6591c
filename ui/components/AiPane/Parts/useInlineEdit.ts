import { type Ref, ref } from 'vue'

export interface InlineEdit {
  editingId: Ref<string | null>
  draftText: Ref<string>
  startEditing: (id: string, text: string) => void
  cancelEdit: () => void
  commitEdit: () => void
  onEditorKey: (event: KeyboardEvent) => void
}

/** State for editing an item of a list in place. An empty text removes the item. */
export function useInlineEdit(operations: {
  /** `text` is trimmed, `typed` is exactly what was written. */
  save: (id: string, text: string, typed: string) => unknown
  remove: (id: string) => unknown
  cancel?: (id: string) => unknown
}): InlineEdit {
  const editingId = ref<string | null>(null)
  const draftText = ref('')
  function end(): void {
    editingId.value = null
    draftText.value = ''
  }
  function cancelEdit(): void {
    const id = editingId.value
    end()
    if (id !== null) operations.cancel?.(id)
  }
  function commitEdit(): void {
    const [id, typed] = [editingId.value, draftText.value]
    const text = typed.trim()
    if (id === null) return
    // Reset first: removing the editor from the page calls this function again.
    end()
    if (text) operations.save(id, text, typed)
    else operations.remove(id)
  }
  return {
    editingId,
    draftText,
    startEditing(id, text) {
      editingId.value = id
      draftText.value = text
    },
    cancelEdit,
    commitEdit,
    onEditorKey(event) {
      if (event.isComposing) return
      const isEnd = event.key === 'Enter' && !event.shiftKey
      if (!isEnd && event.key !== 'Escape') return
      event.preventDefault()
      event.stopPropagation()
      if (isEnd) commitEdit()
      else cancelEdit()
    },
  }
}

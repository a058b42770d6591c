import { nextTick, type Ref, ref, watch } from 'vue'
import type { DraftPath } from '@/store/workspace/drafts/workspace-drafts.ts'
import { useKeptWords } from './useKeptWords.ts'

export interface WrittenName {
  draft: Ref<string>
  /** Null if the name wasn't edited. */
  takeName: () => string | null
  selectName: (field: HTMLInputElement) => void
}

/** State for renaming in place. The label may change meanwhile, which an unedited name must not undo. */
export function useWrittenName(about: DraftPath, isEditing: () => boolean, label: () => string): WrittenName {
  const draft = ref('')
  const before = ref('')
  watch(isEditing, now => now && (before.value = draft.value = label()), { immediate: true })
  useKeptWords(() => (isEditing() ? ['name', ...about, before.value] : null), { draft })
  return {
    draft,
    takeName() {
      const name = draft.value.trim()
      return name === before.value.trim() ? null : name
    },
    /** The field contains the name only after the next tick. */
    selectName(field) {
      field.focus()
      void nextTick(() => draft.value === before.value && field.select())
    },
  }
}

import { nextTick, type Ref, ref, watch } from 'vue'
import type { DraftPart } from '@/model/workspace/pane-drafts.ts'
import { useKeptWords } from './useKeptWords.ts'

export interface WrittenName {
  draft: Ref<string>
  /** The new name, or null if it wasn't edited. */
  takeName: () => string | null
  selectName: (field: HTMLInputElement) => void
}

/**
 * State for renaming something in place. If the name isn't edited, it isn't saved, as it may have changed elsewhere meanwhile.
 */
export function useWrittenName(
  about: readonly DraftPart[],
  isEditing: () => boolean,
  label: () => string,
): WrittenName {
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
    /** Focuses the field and selects the name. Vue writes the name into the field a moment later, so this waits for it. */
    selectName(field) {
      field.focus()
      void nextTick(() => draft.value === before.value && field.select())
    },
  }
}

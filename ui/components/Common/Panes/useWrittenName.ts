import { nextTick, type Ref, ref, watch } from 'vue'
import type { DraftPath } from '@/store/workspace/drafts/workspace-drafts.ts'
import { useKeptWords } from './useKeptWords.ts'

export interface WrittenName {
  draft: Ref<string>
  /** Null if nobody wrote another name. */
  takeName: () => string | null
  selectName: (field: HTMLInputElement) => void
}

/**
 * A name that is written where it stands. It may change by itself meanwhile, as it follows what is shown there: what nobody
 * wrote isn't given back to it.
 */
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
    /** Only a tick later does the field hold the name. */
    selectName(field) {
      field.focus()
      void nextTick(() => draft.value === before.value && field.select())
    },
  }
}

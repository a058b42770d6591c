import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { computed, type ComputedRef, nextTick, type Ref, ref, watch } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'

export interface WorkspaceTabRename {
  isEditing: ComputedRef<boolean>
  renameDraft: Ref<string>
  commitTabRename: () => void
  selectName: (field: HTMLInputElement) => void
}

/** Lets a tab's name be written in its place; of all tabs only one is renamed at a time. */
export function useWorkspaceTabRename(
  tab: () => WorkspaceTab,
  label: () => string,
  editingTabId: Ref<string | null>,
): WorkspaceTabRename {
  const { renameTab } = useVelmora()
  const renameDraft = ref('')
  /** A tab is called after what it shows, which may change meanwhile: what nobody wrote isn't its name. */
  let before = ''
  const isEditing = computed(() => editingTabId.value === tab().id)
  watch(isEditing, now => now && (before = renameDraft.value = label()), { immediate: true })
  return {
    isEditing,
    renameDraft,
    commitTabRename() {
      if (!isEditing.value) return
      editingTabId.value = null
      const name = renameDraft.value.trim()
      if (name && name !== before.trim() && name !== label()) void renameTab(tab().id, name)
    },
    /** Only a tick later does the field hold the name. */
    selectName(field) {
      field.focus()
      void nextTick(() => field.select())
    },
  }
}

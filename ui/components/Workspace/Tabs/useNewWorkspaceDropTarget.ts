/*
 * Lets one element take a dragged pane or binding and open it in a new tab; the handlers ignore a
 * drag without a readable payload, and dropActive tells whether an accepted one is over the
 * element.
 */
import { computed, type Ref, ref, watch } from 'vue'
import { markDropEffect, readPaneDropPayload } from '@/store/workspace/panes/pane-drag.ts'
import { useNewTabDrop } from './useWorkspaceTabDrag.ts'

export interface NewWorkspaceDropTarget {
  dropActive: Ref<boolean>
  dragover: (event: DragEvent) => void
  dragleave: (event: DragEvent) => void
  drop: (event: DragEvent) => void
}

export function useNewWorkspaceDropTarget(): NewWorkspaceDropTarget {
  const openInNewTab = useNewTabDrop()
  const dropActive = ref(false)
  const payload = computed(readPaneDropPayload)
  watch(payload, drag => !drag && (dropActive.value = false))
  return {
    dropActive,
    dragover(event) {
      if (!payload.value) return
      event.preventDefault()
      markDropEffect(event, payload.value.kind)
      dropActive.value = true
    },
    dragleave({ currentTarget, relatedTarget }) {
      // Moving onto a child also fires dragleave, so the flag falls only when the pointer goes
      // outside; a null relatedTarget counts as outside.
      if (!(currentTarget as Element).contains(relatedTarget as Node | null)) dropActive.value = false
    },
    drop(event) {
      if (!payload.value) return
      event.preventDefault()
      dropActive.value = false
      openInNewTab(payload.value)
    },
  }
}

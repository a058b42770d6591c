import { reactive } from 'vue'
import type { Velmora } from '@/store/useVelmora.ts'
import { findFocusedExplorerTree } from '../shortcuts/registries.ts'

/** The application's own palette. */
export const palette = reactive({
  open: false,
  term: '',
  /** Another one at every opening, so that each starts afresh. */
  key: 0,
  /** Its key was pressed where a program cuts text with it. */
  mayBeCommand: false,
  /** That of the explorer's row which had the keyboard. */
  rowProjectId: null as string | null,
  openPalette(term = '', { mayBeCommand = false } = {}): void {
    palette.term = term.trim()
    palette.mayBeCommand = mayBeCommand
    palette.key++
    // Opened anew it has the keyboard itself.
    if (!palette.open) palette.rowProjectId = findFocusedExplorerTree()?.focusedRowProjectId() ?? null
    palette.open = true
  },
  /** The term stays until the next opening: a list that goes needn't be searched again. */
  closePalette(): void {
    palette.open = false
  },
})

/**
 * Whose items go first among equals: that of the row in the explorer from which the palette was opened, that of the active
 * pane, or else the one in whose space the person is. In the inbox it is that of the item on show, for nobody sees the workspace
 * behind it.
 */
export function getPaletteProjectId(store: Velmora): string | null {
  const { inboxPaneId, inboxPreview } = store.state
  const isInInbox = store.inboxOpen.value
  if (!isInInbox && palette.open && palette.rowProjectId) return palette.rowProjectId
  const paneId = isInInbox ? (inboxPaneId ?? inboxPreview?.tab.root?.id) : store.activePaneId.value
  const project = store.getProjectForBinding(store.getPaneBinding(paneId ?? ''))
  return project?.id ?? (isInInbox ? null : store.activeSpace.value)
}

import { reactive, shallowRef } from 'vue'
import type { Velmora } from '@/store/useVelmora.ts'
import { landInDialog } from '../shortcuts/landing.ts'
import { askRowMenu, type RowMenu } from '../shortcuts/menu-row.ts'
import { findFocusedExplorerTree } from '../shortcuts/registries.ts'

/** Context menu of the row that had the focus when the palette was opened. */
export const menuOfRow = shallowRef<RowMenu | null>(null)

export const palette = reactive({
  open: false,
  term: '',
  /** Changes at every opening, which resets the palette's component. */
  key: 0,
  /** The palette was opened from the assistant, so commands for threads act on the assistant's thread and not the pane's. */
  isAtAssistant: false,
  /** Project of the explorer row that had the focus. */
  rowProjectId: null as string | null,
  openPalette(term = ''): void {
    palette.term = term.trim()
    palette.key++
    // If the palette is open already, the focus is in the palette itself.
    if (!palette.open) {
      palette.rowProjectId = findFocusedExplorerTree()?.focusedRowProjectId() ?? null
      menuOfRow.value = askRowMenu()
      palette.isAtAssistant = !!document.activeElement?.closest('[data-ai-thread-surface="rail"]')
      // The palette's code may still be loading; keys typed until then are kept for its input.
      void landInDialog()
    }
    palette.open = true
  },
  /** `term` is kept, as clearing it would run another search in the closing list. */
  closePalette(): void {
    palette.open = false
  },
})

/**
 * The project whose items rank first among equal matches: that of the focused explorer row, of the active pane, or of the active
 * space. In the inbox it is that of the displayed item, as the workspace is hidden.
 */
export function getPaletteProjectId(store: Velmora): string | null {
  const { inboxPaneId, inboxPreview } = store.state
  const isInInbox = store.inboxOpen.value
  if (!isInInbox && palette.open && palette.rowProjectId) return palette.rowProjectId
  const paneId = isInInbox ? (inboxPaneId ?? inboxPreview?.tab.root?.id) : store.activePaneId.value
  const project = store.getProjectForBinding(store.getPaneBinding(paneId ?? ''))
  return project?.id ?? (isInInbox ? null : store.activeSpace.value)
}

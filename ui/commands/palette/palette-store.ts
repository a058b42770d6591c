import { reactive, shallowRef } from 'vue'
import type { Velmora } from '@/store/useVelmora.ts'
import { landInDialog } from '../shortcuts/landing.ts'
import { askRowMenu, type RowMenu } from '../shortcuts/menu-row.ts'
import { findFocusedExplorerTree } from '../shortcuts/registries.ts'

/** Of the row that had the keyboard when the palette was opened, in whatever list. */
export const menuOfRow = shallowRef<RowMenu | null>(null)

/** The application's own palette. */
export const palette = reactive({
  open: false,
  term: '',
  /** Another one at every opening, so that each starts afresh. */
  key: 0,
  /** Opened by who talks to the assistant, and doesn't mean the thread beside it. */
  isAtAssistant: false,
  /** That of the explorer's row which had the keyboard. */
  rowProjectId: null as string | null,
  openPalette(term = ''): void {
    palette.term = term.trim()
    palette.key++
    // Opened anew it has the keyboard itself.
    if (!palette.open) {
      palette.rowProjectId = findFocusedExplorerTree()?.focusedRowProjectId() ?? null
      menuOfRow.value = askRowMenu()
      palette.isAtAssistant = !!document.activeElement?.closest('[data-ai-thread-surface="rail"]')
      // Just after the start the palette's code is still loading.
      void landInDialog()
    }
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

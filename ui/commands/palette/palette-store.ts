import { reactive, shallowRef } from 'vue'
import { landInDialog } from '../shortcuts/landing.ts'
import { askRowMenu, type RowMenu } from '../shortcuts/menu-row.ts'
import { findFocusedExplorerTree } from '../shortcuts/registries.ts'

/** Context menu of the row that had the focus when the palette was opened. */
export const menuOfRow = shallowRef<RowMenu | null>(null)

export const palette = reactive({
  open: false,
  term: '',
  /** Increases each time the palette is opened, so that its component starts anew. */
  key: 0,
  /**
   * Whether the palette was opened from the assistant. Commands for threads then act on the assistant's thread, not on that of a
   * pane.
   */
  isAtAssistant: false,
  /** The project of the explorer row that had the focus when the palette was opened. */
  rowProjectId: null as string | null,
  openPalette(term = ''): void {
    palette.term = term.trim()
    palette.key++
    // If the palette is already open, the focus is in the palette, not where the person was before.
    if (!palette.open) {
      palette.rowProjectId = findFocusedExplorerTree()?.focusedRowProjectId() ?? null
      menuOfRow.value = askRowMenu()
      palette.isAtAssistant = !!document.activeElement?.closest('[data-ai-thread-surface="rail"]')
      // The palette's code may still be loading. Keys that are typed until then are kept for its input.
      void landInDialog()
    }
    palette.open = true
  },
  /** Closes the palette. Its text stays, because clearing it would start another search while the list closes. */
  closePalette(): void {
    palette.open = false
  },
})

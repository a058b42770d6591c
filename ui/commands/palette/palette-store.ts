import { reactive } from 'vue'
import type { Velmora } from '@/store/useVelmora.ts'

/** The application's own palette. */
export const palette = reactive({
  open: false,
  term: '',
  /** Another one at every opening, so that each starts afresh. */
  key: 0,
  /** Its key was pressed where a program cuts text with it. */
  mayBeCommand: false,
  openPalette(term = '', { mayBeCommand = false } = {}): void {
    palette.term = term.trim()
    palette.mayBeCommand = mayBeCommand
    palette.key++
    palette.open = true
  },
  /** The term stays until the next opening: a list that goes needn't be searched again. */
  closePalette(): void {
    palette.open = false
  },
})

/**
 * Whose items go first among equals: that of the active pane, or else the one in whose space the person is. In the inbox it
 * is that of the item on show, for nobody sees the workspace behind it.
 */
export function getPaletteProjectId(store: Velmora): string | null {
  const { inboxPaneId, inboxPreview } = store.state
  const isInInbox = store.inboxOpen.value
  const paneId = isInInbox ? (inboxPaneId ?? inboxPreview?.tab.root?.id) : store.activePaneId.value
  const project = store.getProjectForBinding(store.getPaneBinding(paneId ?? ''))
  return project?.id ?? (isInInbox ? null : store.activeSpace.value)
}

import { watch } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'

const LISTS = '[role="listbox"][data-dismissable-layer]'

/** Closes the open list of a select field when the tab changes. It is rendered outside of the pane, and would stay visible. */
export function useListsOfPanes(): void {
  const { inboxOpen, state } = useVelmora()
  watch([() => state.activeTabId, inboxOpen], () => {
    for (const list of document.querySelectorAll(LISTS)) {
      const escape = new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true })
      list.dispatchEvent(escape)
    }
  })
}

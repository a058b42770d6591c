import { watch } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'

const LISTS = '[role="listbox"][data-dismissable-layer]'

/** The list of a field lies over the whole window, and would stay there without its field once a key has led to another tab. */
export function useListsOfPanes(): void {
  const { inboxOpen, state } = useVelmora()
  watch([() => state.activeTabId, inboxOpen], () => {
    for (const list of document.querySelectorAll(LISTS)) {
      const escape = new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true })
      list.dispatchEvent(escape)
    }
  })
}

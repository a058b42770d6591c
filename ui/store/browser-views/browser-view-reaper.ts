import { CAPTURE_VIEW } from '@shared/browser-views.ts'
import { libraryArtifactRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { effectScope, watch } from 'vue'
import { state } from '../app/state.ts'
import { listPanesToUndo } from '../app/undo-toasts.ts'
import { useVelmora } from '../useVelmora.ts'
import { browserViewStates, disposeBrowserView, muteBrowserView } from './browser-views.ts'
import { outlivesPane } from './pages-at-risk.ts'
import { collectReferencedBrowserIds, listPanes, listViewIds } from './referenced-views.ts'

/**
 * Stores the URL of each browser pane with the pane. That also works for a tab in the background, in which an agent opens pages.
 */
function keepPages(): void {
  const { updateBrowserPage } = useVelmora()
  for (const pane of listPanes()) {
    const page = pane.binding?.kind === 'browser' && browserViewStates.get(pane.binding.browserId)
    if (page && page.url && !page.loading) updateBrowserPage(pane.id, page)
  }
}

/**
 * Whether a hidden page has to stay as it is, because its pane may be brought back. While a toast offers to undo the closing,
 * that holds for every page. Later it holds only for pages in which the person has entered something.
 */
function mayReturn(id: string): boolean {
  const isOf = (paneId: string) => id.startsWith(libraryArtifactRuntimeKey(paneId, ''))
  if (listPanesToUndo(state).some(({ key, paneId }) => key === id || key === `browser:${id}` || isOf(paneId)))
    return true
  if (!outlivesPane(id)) return false
  // Another artifact is selected in the library's pane, and the person may still return to this one.
  return listPanes().some(pane => isOf(pane.id)) || listViewIds(useVelmora().listFormerLayouts()).has(id)
}

/** How long a closed page stays as it was, for a person who opens its pane again by whatever way. */
const KEPT_MS = 15_000

let isRunning = false
/** Saves the URLs of all browser panes, and closes web pages that nothing can show again as they are. */
export function useBrowserViewReaper(): void {
  if (isRunning) return
  isRunning = true
  const muted = new Set<string>()
  const ending = new Map<string, ReturnType<typeof setTimeout>>()
  function endLater(id: string): void {
    const end = () => {
      ending.delete(id)
      disposeBrowserView(id)
    }
    if (!ending.has(id)) ending.set(id, setTimeout(end, KEPT_MS))
  }
  effectScope(true).run(() => {
    watch(() => [...browserViewStates.values()], keepPages, { immediate: true })
    watch(
      () => {
        // Without the records, it isn't known which panes there are.
        if (!state.ready) return []
        const shown = collectReferencedBrowserIds()
        // Pages that were opened for a screenshot never have a pane. They are closed when the screenshot is taken.
        const ids = [...browserViewStates.keys()].filter(id => !id.startsWith(CAPTURE_VIEW))
        return ids.map(id => [id, shown.has(id) ? 'shown' : mayReturn(id) ? 'kept' : 'unwanted'] as const)
      },
      pages => {
        for (const [id, use] of pages) {
          if (use === 'unwanted') endLater(id)
          else {
            clearTimeout(ending.get(id))
            ending.delete(id)
          }
          if (muted.has(id) === (use !== 'shown')) continue
          muteBrowserView(id, use !== 'shown')
          if (use === 'shown') muted.delete(id)
          else muted.add(id)
        }
      },
      { immediate: true },
    )
  })
}

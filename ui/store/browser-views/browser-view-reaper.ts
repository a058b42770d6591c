import { CAPTURE_VIEW } from '@shared/browser-views.ts'
import { libraryArtifactRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { effectScope, watch } from 'vue'
import { state } from '../app/state.ts'
import { listPanesToUndo } from '../app/undo-toasts.ts'
import { useVelmora } from '../useVelmora.ts'
import { browserViewStates, disposeBrowserView, muteBrowserView } from './browser-views.ts'
import { outlivesPane } from './what-closing-ends.ts'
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
 * Whether a page that no pane shows may be wanted again as it is. While a toast offers to undo the closing, that is so for each page.
 * Later it is so only for a page in which somebody has entered something, as long as its pane can be brought back.
 */
function mayReturn(id: string): boolean {
  const isOf = (paneId: string) => id.startsWith(libraryArtifactRuntimeKey(paneId, ''))
  if (listPanesToUndo(state).some(({ key, paneId }) => key === id || key === `browser:${id}` || isOf(paneId)))
    return true
  if (!outlivesPane(id)) return false
  // Another artifact is selected in the library's pane, and the person may still return to this one.
  return listPanes().some(pane => isOf(pane.id)) || listViewIds(useVelmora().listFormerLayouts()).has(id)
}

let isRunning = false
/** Saves the URLs of all browser panes, and closes web pages that nothing can show again as they are. */
export function useBrowserViewReaper(): void {
  if (isRunning) return
  isRunning = true
  const muted = new Set<string>()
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
          if (use === 'unwanted') disposeBrowserView(id)
          else if (muted.has(id) !== (use === 'kept')) {
            muteBrowserView(id, use === 'kept')
            if (use === 'kept') muted.add(id)
            else muted.delete(id)
          }
        }
      },
      { immediate: true },
    )
  })
}

import { CAPTURE_VIEW } from '@shared/browser-views.ts'
import { listLayoutPanes, listLeafBindings } from '@shared/workspace/layout-tree.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { artifactRuntimeKey, libraryArtifactRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { effectScope, watch } from 'vue'
import { allTabs } from '@/model/workspace/tabs/tab-lookup.ts'
import { state } from '../app/state.ts'
import { useVelmora } from '../useVelmora.ts'
import { browserViewStates, disposeBrowserView, getBrowserViewApi, muteBrowserView } from './browser-views.ts'

/** How long the page of a closed pane is kept, in milliseconds. If the person reopens the pane, the page is still loaded. */
const KEPT_MS = 15_000

function viewIdOf(paneId: string, binding: PaneBinding): string | null {
  if (binding.kind === 'browser') return binding.browserId
  if (binding.kind === 'artifact') return artifactRuntimeKey(paneId)
  return binding.kind === 'libraryContent' && binding.selectedArtifactId
    ? libraryArtifactRuntimeKey(paneId, binding.selectedArtifactId)
    : null
}
const listPanes = () => allTabs(state).flatMap(({ root }) => listLayoutPanes(root))
export function collectReferencedBrowserIds(): Set<string> {
  return new Set(
    listPanes().flatMap(pane => listLeafBindings(pane).flatMap(binding => viewIdOf(pane.id, binding) ?? [])),
  )
}

/**
 * Whether an artifact of an open library pane contains text by the person. If another artifact is selected there, the person may
 * still return to this one.
 */
async function holdsWordsInLibrary(id: string): Promise<boolean> {
  if (!listPanes().some(pane => id.startsWith(libraryArtifactRuntimeKey(pane.id, '')))) return false
  const answer = await getBrowserViewApi()
    ?.act(id, { type: 'holdsWords' })
    .catch(() => null)
  return answer?.value === true
}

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

let isRunning = false
/** Saves the URLs of all browser panes, and closes web pages whose pane is gone. */
export function useBrowserViewReaper(): void {
  if (isRunning) return
  isRunning = true
  const timers = new Map<string, ReturnType<typeof setTimeout>>()
  effectScope(true).run(() => {
    watch(() => [...browserViewStates.values()], keepPages, { immediate: true })
    watch(
      () => {
        const wanted = collectReferencedBrowserIds()
        // Pages that were opened for a screenshot never have a pane. They are closed when the screenshot is taken.
        const isWanted = (id: string) => wanted.has(id) || id.startsWith(CAPTURE_VIEW)
        return [...browserViewStates.keys()].map(id => `${isWanted(id) ? '+' : '-'}${id}`).join('\n')
      },
      marks => {
        const unwanted = new Set(marks.split('\n').flatMap(mark => (mark[0] === '-' ? mark.slice(1) : [])))
        for (const [id, timer] of timers) {
          if (unwanted.has(id)) continue
          clearTimeout(timer)
          timers.delete(id)
          muteBrowserView(id, false)
        }
        for (const id of unwanted) {
          if (timers.has(id)) continue
          muteBrowserView(id, true)
          const wait = () => timers.set(id, setTimeout(end, KEPT_MS))
          const end = async () => {
            const isKept = await holdsWordsInLibrary(id)
            // The timer is gone if a pane has shown the page again meanwhile.
            if (!timers.has(id)) return
            if (isKept) return wait()
            timers.delete(id)
            if (!collectReferencedBrowserIds().has(id)) disposeBrowserView(id)
          }
          wait()
        }
      },
      { immediate: true },
    )
  })
}

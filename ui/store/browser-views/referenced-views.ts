/*
 * Derives the ids of the web pages that panes show by walking the layout trees. Nothing is cached:
 * each call reads the tabs again, so the result matches the panes that exist at that moment.
 */
import { listLayoutPanes, listLeafBindings } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf, LayoutNode } from '@shared/workspace/layout-types.ts'
import { artifactRuntimeKey, libraryArtifactRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { allTabs } from '@/model/workspace/tabs/tab-lookup.ts'
import { state } from '../app/state.ts'

export const listPanes = (): LayoutLeaf[] => allTabs(state).flatMap(({ root }) => listLayoutPanes(root))

/** Ids of the web pages that these layouts show. */
export const listViewIds = (roots: readonly (LayoutNode | null)[]): Set<string> =>
  new Set(
    roots.flatMap(listLayoutPanes).flatMap(pane =>
      listLeafBindings(pane).flatMap(binding => {
        if (binding.kind === 'browser') return binding.browserId
        // An artifact's page is identified by its pane, not by a browser id. In the library,
        // selecting another artifact in the same pane gives another id.
        if (binding.kind === 'artifact') return artifactRuntimeKey(pane.id)
        return binding.kind === 'libraryContent' && binding.selectedArtifactId
          ? libraryArtifactRuntimeKey(pane.id, binding.selectedArtifactId)
          : []
      }),
    ),
  )
/** Ids of the web pages that open panes show. */
export const collectReferencedBrowserIds = (): Set<string> =>
  listViewIds(allTabs(state).map(({ root }) => root))

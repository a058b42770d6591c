/*
 * Ties the keeping of row places to whether the panel is in sight, meaning that the explorer is
 * visible and this panel is the active one. The condition is passed as a function, so it is read
 * anew when either changes.
 */
import type { ExplorerTreeId } from '@shared/explorer-trees.ts'
import { useKeptPlaces } from '@/components/Common/useKeptPlaces.ts'
import type { KeepPlaces } from '@/model/app/kept-places.ts'
import { useExplorerPaneLayout } from '@/store/explorer/explorer-pane-layout.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** The rows of a panel of the explorer whose order changes by itself. */
export function useKeptRows<T>(
  panel: ExplorerTreeId,
  build: (keep: KeepPlaces) => T,
): ReturnType<typeof useKeptPlaces<T>> {
  const { activeExplorerPanel } = useVelmora()
  const { isExplorerVisible } = useExplorerPaneLayout()
  return useKeptPlaces(() => isExplorerVisible.value && activeExplorerPanel.value === panel, build)
}

/*
 * Computes the rows of a panel with `computedInSight`, which is told that the panel is in sight
 * only while the explorer is visible and this panel is active.
 */
import type { ExplorerTreeId } from '@shared/explorer-trees.ts'
import type { ComputedRef } from 'vue'
import { computedInSight } from '@/components/Common/computed-in-sight.ts'
import { useExplorerPaneLayout } from '@/store/explorer/explorer-pane-layout.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export function usePanelRows<T>(panel: ExplorerTreeId, build: () => T): ComputedRef<T> {
  const { activeExplorerPanel } = useVelmora()
  const { isExplorerVisible } = useExplorerPaneLayout()
  return computedInSight(() => isExplorerVisible.value && activeExplorerPanel.value === panel, build)
}

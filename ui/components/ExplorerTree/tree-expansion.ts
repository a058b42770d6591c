import { computed, shallowReactive } from 'vue'
import { defaultExpandedIds, type ExplorerTreeNode } from '@/model/explorer/tree-nodes.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface TreeExpansion {
  readonly expandedIds: ReadonlySet<string>
  setExpanded: (ids: readonly string[], expanded: boolean) => void
  /** Shows all items of a list, which is cut after some of them until "Show more" is pressed. */
  openList?: (listId: string) => void
}

/**
 * Expanded rows of a tree: the default, changed by the person. The changes are kept separately for each project until the page is
 * reloaded.
 */
export function useDefaultTreeExpansion(nodes: () => readonly ExplorerTreeNode[]): TreeExpansion {
  const { activeSpace } = useVelmora()
  const chosen = shallowReactive(new Map<string | null, ReadonlyMap<string, boolean>>())
  const ofSpace = () => chosen.get(activeSpace.value) ?? new Map<string, boolean>()
  const expandedIds = computed(() => {
    const ids = new Set(defaultExpandedIds(nodes()))
    for (const [id, expanded] of ofSpace()) {
      if (expanded) ids.add(id)
      else ids.delete(id)
    }
    return ids
  })
  return {
    get expandedIds() {
      return expandedIds.value
    },
    setExpanded(ids, expanded) {
      chosen.set(activeSpace.value, new Map([...ofSpace(), ...ids.map(id => [id, expanded] as const)]))
    },
  }
}

/** In the list of all projects, rows are expanded as stored. If only one project is shown, they begin with the default. */
export function useSpaceExpansion(
  nodes: () => readonly ExplorerTreeNode[],
  stored: TreeExpansion,
): TreeExpansion {
  const { activeSpace } = useVelmora()
  const inSpace = useDefaultTreeExpansion(nodes)
  const current = () => (activeSpace.value ? inSpace : stored)
  return {
    get expandedIds() {
      return current().expandedIds
    },
    setExpanded: (ids, expanded) => current().setExpanded(ids, expanded),
    openList: stored.openList,
  }
}

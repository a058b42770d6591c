import { computed, shallowReactive } from 'vue'
import { defaultExpandedIds, type ExplorerTreeNode } from '@/model/explorer/tree-nodes.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Which rows of a tree are open. */
export interface TreeExpansion {
  readonly expandedIds: ReadonlySet<string>
  setExpanded: (ids: readonly string[], expanded: boolean) => void
  /** Shows a list whole that is cut by "Show more". */
  openList?: (listId: string) => void
}

/** Open as the tree has it, but for what the person opened and closed since, in each project space for itself. */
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

/** Keeps what is open among all projects; in the space of one, the tree opens as it has it. */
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

import { computed, shallowReactive } from 'vue'
import { defaultExpandedIds, type ExplorerTreeNode } from '@/model/explorer/tree-nodes.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface TreeExpansion {
  readonly expandedIds: ReadonlySet<string>
  setExpanded: (ids: readonly string[], expanded: boolean) => void
  /** Shows all items of a list that was cut by "Show more". */
  openList?: (listId: string) => void
}

/** Default expansion of a tree, plus changes by the person. These are kept per project space, until reload. */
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

/** Uses the stored expansion for the list of all projects, and the default one in the space of a single project. */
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

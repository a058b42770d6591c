import { computed, shallowRef, watch } from 'vue'
import { type TreeExpansion, useSpaceExpansion } from '@/components/ExplorerTree/tree-expansion.ts'
import { projectIdOfKey } from '@/model/app/keys.ts'
import type { PullRequestTreeNode } from '@/model/explorer/pull-request-tree.ts'
import { defaultExpandedIds } from '@/model/explorer/tree-nodes.ts'
import { state } from '@/store/app/state.ts'

/** Projects are collapsed by default, as expanding one sends requests to its forge. Their lists are expanded. */
export function usePullRequestTreeExpansion(
  nodes: () => readonly PullRequestTreeNode[],
  isFiltering: () => boolean,
): TreeExpansion {
  const expandedIds = computed(
    () => new Set(state.explorer.expandedPullRequestIds ?? defaultExpandedIds(nodes())),
  )
  const stored: TreeExpansion = {
    get expandedIds() {
      return expandedIds.value
    },
    setExpanded(ids, expanded) {
      const next = new Set(expandedIds.value)
      for (const id of ids) {
        if (expanded) next.add(id)
        else next.delete(id)
        // The lists of a project that is expanded for the first time are expanded as well.
        const project = nodes().find(node => node.id === id)
        if (!expanded || !project) continue
        const lists = defaultExpandedIds([project])
        if (![...next].some(one => one !== id && projectIdOfKey(one) === id))
          lists.forEach(one => next.add(one))
      }
      state.explorer.expandedPullRequestIds = [...next]
    },
  }
  const usual = useSpaceExpansion(nodes, stored)
  /** While a filter is set, everything is expanded, as matches may be in collapsed projects. */
  const whileFiltering = shallowRef<ReadonlySet<string> | null>(null)
  watch(
    () => isFiltering() && JSON.stringify(nodes().map(({ id }) => id)),
    wanted => {
      const opened = nodes().flatMap(node => [node.id, ...defaultExpandedIds([node])])
      whileFiltering.value = wanted ? new Set(opened) : null
    },
    { immediate: true },
  )
  return {
    get expandedIds() {
      return whileFiltering.value ?? usual.expandedIds
    },
    setExpanded(ids, expanded) {
      if (!whileFiltering.value) return usual.setExpanded(ids, expanded)
      const changed = new Set(ids)
      const others = [...whileFiltering.value].filter(id => !changed.has(id))
      whileFiltering.value = new Set(expanded ? [...others, ...ids] : others)
    },
  }
}

import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { findEnv } from '@shared/project-envs.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { computed, type ComputedRef, effectScope } from 'vue'
import { threadIdOfSessionKey } from '@/model/ai/threads/session-keys.ts'
import { toPlainExcerpt } from '@/model/app/texts/text-excerpts.ts'
import { distinctNames, groupBy } from '@/model/workspace/distinct-names.ts'
import { computedEach } from '@/store/app/computed-each.ts'
import type { Velmora } from '@/store/useVelmora.ts'

function createTabDescriptions(store: Velmora): ComputedRef<Map<string, string>> {
  const { getPaneEnvLocation, getPaneTitle, getProjectEnvs, getTabLabel, state } = store
  const readTab = computedEach(({ id: tabId, root }: WorkspaceTab) => {
    const panes = listLayoutPanes(root)
    const places = panes.map(({ id }) => {
      const place = getPaneEnvLocation(tabId, id)
      return (place && findEnv(getProjectEnvs(place.projectId), place.envId)?.label) ?? ''
    })
    const [first] = panes
    const thread = threadIdOfSessionKey((first && getBindingRuntimeKey(first.binding, first.id)) ?? '')
    return {
      titles: panes.map(pane => getPaneTitle(pane.id)),
      places: [...new Set(places)].filter(Boolean).join(', '),
      asked: toPlainExcerpt(state.aiThreadSummaries[thread ?? '']?.firstPrompt ?? '', 40),
    }
  })

  /** The descriptions of all tabs are computed together. Each must differ from the others, and there may be hundreds. */
  return computed(() => {
    const found = new Map<string, string>()
    const groups = groupBy(state.tabs, ({ id }) => getTabLabel(id))
    for (const [name, alike] of groups) {
      if (!name || alike.length < 2) continue
      const holders = new Map<string, number>()
      for (const tab of alike)
        for (const title of new Set(readTab(tab).titles)) holders.set(title, (holders.get(title) ?? 0) + 1)
      const isShared = (title: string) => holders.get(title)! > 1
      const things = alike.map(tab => {
        const { asked, places, titles } = readTab(tab)
        // Begins with the titles that no other tab has, so that these are visible in a narrow row.
        const ordered = titles.toSorted((a, b) => Number(isShared(a)) - Number(isShared(b))).join(', ')
        return { key: tab.id, name, details: [ordered === name ? '' : ordered, places, asked] }
      })
      const names = distinctNames(things)
      for (const { key, details } of things) {
        const text = names.get(key)!.slice(name.length).replace(/^ · /, '')
        // `distinctNames` may have added a number to the description, which is removed. A number that belongs to a pane's title
        // stays.
        const isWhole = details.some(detail => detail && text.endsWith(detail))
        const description = isWhole ? text : text.replace(/ \d+$/, '')
        if (description) found.set(key, description)
      }
    }
    return found
  })
}

const described = new WeakMap<Velmora, ComputedRef<Map<string, string>>>()
/**
 * Returns a text that distinguishes the tab from others with the same name, such as "2 panes". It names the tab's panes,
 * worktrees or first prompt.
 */
export function describeTab(store: Velmora, tabId: string): string | undefined {
  let all = described.get(store)
  if (!all) described.set(store, (all = effectScope(true).run(() => createTabDescriptions(store))!))
  return all.value.get(tabId)
}

/**
 * Lists all tabs for a choice. Their descriptions distinguish them. If a tab isn't listed at the top now, because it belongs to
 * another project, the description names the project.
 */
export function listTabs(store: Velmora): { id: string; label: string; description?: string }[] {
  const visible = store.visibleTabs.value
  const rows = store.state.tabs.map(tab => {
    const isHere = visible.includes(tab)
    const elsewhere = isHere ? null : store.findSpaceElsewhere(tab)
    const space = isHere ? '' : (store.getProjectById(elsewhere)?.name ?? 'All projects')
    const strip = isHere ? visible : store.tabsOfSpace(elsewhere)
    const label = store.getTabLabel(tab.id) ?? tab.name
    return { id: tab.id, label, space, detail: describeTab(store, tab.id), at: strip.indexOf(tab) + 1 }
  })
  return rows.map(({ at, detail, id, label, space }) => {
    const isLike = (other: (typeof rows)[number]) =>
      other.id !== id && other.label === label && other.space === space && other.detail === detail
    const details = rows.some(isLike) ? [detail, `tab ${at}`] : [detail]
    const description = [space, details.filter(Boolean).join(', ')].filter(Boolean).join(': ')
    return { id, label, description: description || undefined }
  })
}

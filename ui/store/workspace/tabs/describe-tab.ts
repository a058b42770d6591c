import { findEnv } from '@shared/project-envs.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { threadIdOfSessionKey } from '@/model/ai/threads/session-keys.ts'
import { toPlainExcerpt } from '@/model/app/texts/text-excerpts.ts'
import { distinctNames } from '@/model/workspace/distinct-names.ts'
import type { Velmora } from '@/store/useVelmora.ts'

/** What tells tabs apart that are called the same, such as “2 panes”: their panes, where those work, or what was asked there. */
export function describeTab(store: Velmora, tabId: string): string | undefined {
  const { getPaneEnvLocation, getPaneTitle, getProjectEnvs, getTabLabel, state } = store
  const name = getTabLabel(tabId)
  const alike = state.tabs.filter(({ id }) => getTabLabel(id) === name)
  if (!name || alike.length < 2) return undefined
  const titlesOf = new Map(
    alike.map(({ id, root }) => [id, listLayoutPanes(root).map(pane => getPaneTitle(pane.id))]),
  )
  const isShared = (title: string) => [...titlesOf.values()].filter(all => all.includes(title)).length > 1
  const things = alike.map(({ id: key, root }) => {
    const panes = listLayoutPanes(root)
    // What the others don't have stands first, where a narrow place still shows it.
    const ordered = titlesOf.get(key)!.toSorted((a, b) => Number(isShared(a)) - Number(isShared(b)))
    const titles = ordered.join(', ')
    const places = panes.map(({ id }) => {
      const place = getPaneEnvLocation(key, id)
      return (place && findEnv(getProjectEnvs(place.projectId), place.envId)?.label) ?? ''
    })
    const [first] = panes
    const thread = threadIdOfSessionKey((first && getBindingRuntimeKey(first.binding, first.id)) ?? '')
    const asked = toPlainExcerpt(state.aiThreadSummaries[thread ?? '']?.firstPrompt ?? '', 40)
    return {
      key,
      name,
      details: [titles === name ? '' : titles, [...new Set(places)].filter(Boolean).join(', '), asked],
    }
  })
  const own = things.find(({ key }) => key === tabId)!.details
  const text = distinctNames(things).get(tabId)!.slice(name.length).replace(/^ · /, '')
  // A number that only tells the tabs apart would say nothing; one of a pane's name does.
  const isWhole = own.some(detail => detail && text.endsWith(detail))
  return (isWhole ? text : text.replace(/ \d+$/, '')) || undefined
}

/** The tabs as rows of a list: none looks like another, and one that isn't in the strip says whose it is. */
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

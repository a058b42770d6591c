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
  const things = alike.map(({ id: key, root }) => {
    const panes = listLayoutPanes(root)
    const titles = panes.map(({ id }) => getPaneTitle(id)).join(', ')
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

import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { Velmora } from '@/store/useVelmora.ts'

/** Where several tabs are called the same, such as “2 panes”, their panes tell them apart. */
export function describeTab(
  { getPaneTitle, getTabLabel, state }: Velmora,
  tabId: string,
): string | undefined {
  const label = getTabLabel(tabId)
  const alike = state.tabs.filter(({ id }) => getTabLabel(id) === label)
  if (alike.length < 2) return undefined
  const panes = listLayoutPanes(alike.find(({ id }) => id === tabId)?.root ?? null)
  return panes.map(({ id }) => getPaneTitle(id)).join(', ') || undefined
}

import { findLeaf } from '@shared/workspace/layout-tree.ts'
import { reactive } from 'vue'
import type { PaneTarget } from '@/store/workspace/open-pane.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import type { PaletteGroup, PaletteItem } from './palette-item.ts'
import { runPaletteItem } from './run-item.ts'
import { buildPaneGroups } from './providers/panes.ts'

/** A kind of pane that an empty one offers in its menu and on a key. */
export interface QuickPaneType {
  label: string
  icon: string
  /** The command whose key chooses it. */
  command: string
  /** What the ids of its items begin with. */
  prefix: string
  /** A single item is taken without asking. */
  direct: boolean
}
/** A feature adds its kind. */
export const quickPaneTypes: readonly QuickPaneType[] = [
  {
    label: 'Terminal',
    icon: 'i-lucide-terminal',
    command: 'emptyPaneTerminal',
    prefix: 'empty-pane:create:terminal:',
    direct: true,
  },
  {
    label: 'Run a script',
    icon: 'i-lucide-box',
    command: 'emptyPaneScript',
    prefix: 'empty-pane:script:',
    direct: false,
  },
  {
    label: 'Custom script',
    icon: 'i-lucide-square-terminal',
    command: 'emptyPaneCustomScript',
    prefix: 'empty-pane:create:custom-script:',
    direct: true,
  },
]

/** The dialog that fills a pane, or replaces what it shows. */
export const panePalette = reactive({
  open: false,
  /** Stays when the dialog closes, which still shows it then. */
  target: null as PaneTarget | null,
  type: null as QuickPaneType | null,
  openFor(target: PaneTarget, type: QuickPaneType | null = null): void {
    Object.assign(panePalette, { target, type, open: true })
  },
})

/** Whether there is still something to fill or replace. */
export function isPaneTargetOpen({ state }: Velmora, { tabId, paneId, replace }: PaneTarget): boolean {
  const tab = state.tabs.find(({ id }) => id === tabId)
  if (!tab || !paneId) return !!tab && !tab.root
  const leaf = findLeaf(tab.root, paneId)
  return !!leaf && (replace || !leaf.binding)
}

/** The project to which most panes of a tab belong, or else the one in whose space it is. */
export function getTabProjectId(store: Velmora, tabId: string): string | null {
  const tab = store.state.tabs.find(({ id }) => id === tabId)
  return store.getLayoutProject(tab?.root ?? null)?.id ?? tab?.spaceProjectId ?? null
}

/** What can be put there: of one project or of all, and of one kind or of every one. */
export function listPaneGroups(
  store: Velmora,
  target: PaneTarget,
  { projectId, type }: { projectId: string | null; type: QuickPaneType | null },
): PaletteGroup[] {
  const isWanted = (item: PaletteItem) =>
    (!projectId || item.projectId === projectId) && (!type || item.id.startsWith(type.prefix))
  return buildPaneGroups(store, target)
    .map(group => ({ ...group, items: group.items.filter(isWanted) }))
    .filter(({ items }) => items.length)
}
export function listQuickPaneItems(store: Velmora, target: PaneTarget, type: QuickPaneType): PaletteItem[] {
  const projectId = getTabProjectId(store, target.tabId)
  return listPaneGroups(store, target, { projectId, type }).flatMap(({ items }) => items)
}

/** Takes the only choice, or lets the person choose; false when there is none. */
export function runQuickPaneType(store: Velmora, target: PaneTarget, type: QuickPaneType): boolean {
  const [first, ...more] = listQuickPaneItems(store, target, type)
  if (!first) return false
  if (!type.direct || more.length) panePalette.openFor(target, type)
  else void runPaletteItem(store, first)
  return true
}

import type { ShortcutCommandId } from '@/settings/shortcuts/shortcut-commands.ts'
import { findLeaf } from '@shared/workspace/layout-tree.ts'
import { reactive } from 'vue'
import type { PaneTarget } from '@/store/workspace/panes/open-pane-request.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { useShortcutKbds } from '../shortcuts/shortcut-labels.ts'
import type { CommandPaletteGroup, CommandPaletteItem } from './palette-item.ts'
import { runPaletteAction } from './run-item.ts'
import { buildPaneExtensionItems } from './providers/extensions.ts'
import {
  buildCreateItems,
  buildPaneAutomationItems,
  buildPaneGitItems,
  buildPanePackageItems,
  buildPaneScriptItems,
  buildPaneTaskItems,
  type PaneTargetPaletteContext,
} from './providers/panes.ts'
import { buildPanePullRequestItems } from './providers/pull-requests.ts'
import { findWorkspaceTab } from '@/model/workspace/tabs/tab-lookup.ts'

interface PanePaletteGroupRow extends Omit<CommandPaletteGroup, 'items'> {
  build: (source: PaneTargetPaletteContext) => CommandPaletteItem[]
}
/** Groups of items that fill a pane. To add items for a feature, add a group. */
const panePaletteGroups: readonly PanePaletteGroupRow[] = [
  { id: 'empty-pane-create', label: 'Create', build: buildCreateItems },
  { id: 'empty-pane-scripts', label: 'Scripts', build: buildPaneScriptItems },
  { id: 'empty-pane-packages', label: 'Packages', build: buildPanePackageItems },
  { id: 'empty-pane-git', label: 'Git', build: buildPaneGitItems },
  { id: 'empty-pane-pull-requests', label: 'Pull requests', build: buildPanePullRequestItems },
  { id: 'empty-pane-tasks', label: 'Tasks', build: buildPaneTaskItems },
  { id: 'empty-pane-automations', label: 'Automations', build: buildPaneAutomationItems },
  { id: 'empty-pane-extensions', label: 'Extensions', build: buildPaneExtensionItems },
]

/** A kind of content for which an empty pane shows a button with a shortcut. */
export interface QuickPaneType {
  label: string
  icon: string
  /** The command whose shortcut presses this button. */
  command: ShortcutCommandId
  /** The ids of the items for this kind begin with this text. */
  prefix: string
  /** If there is only one item, it is opened immediately, without showing a list. */
  direct: boolean
}
/** To add a button to empty panes, add an entry here. */
export const quickPaneTypes: readonly QuickPaneType[] = [
  {
    label: 'Terminal',
    icon: 'i-lucide-terminal',
    command: 'emptyPaneTerminal',
    prefix: 'empty-pane:create:terminal:',
    direct: true,
  },
  {
    label: 'AI agent',
    icon: 'i-lucide-sparkles',
    command: 'emptyPaneAi',
    prefix: 'empty-pane:create:ai:',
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
    label: 'Git commit',
    icon: 'i-lucide-git-commit-vertical',
    command: 'emptyPaneGitCommit',
    prefix: 'empty-pane:create:git-commit:',
    direct: true,
  },
  {
    label: 'Pull request',
    icon: 'i-lucide-git-pull-request',
    command: 'emptyPanePullRequest',
    prefix: 'empty-pane:pull-request:',
    direct: false,
  },
  {
    label: 'Custom script',
    icon: 'i-lucide-square-terminal',
    command: 'emptyPaneCustomScript',
    prefix: 'empty-pane:create:custom-script:',
    direct: true,
  },
  {
    label: 'Tasks',
    icon: 'i-lucide-square-kanban',
    command: 'emptyPaneTasks',
    prefix: 'empty-pane:task-board:',
    direct: true,
  },
]

/** State of the dialog in which the user chooses what a pane shows. */
export const panePalette = reactive({
  open: false,
  /** The pane to fill. It is kept when the dialog closes, because the dialog is still visible during its animation. */
  target: null as PaneTarget | null,
  type: null as QuickPaneType | null,
  openFor(target: PaneTarget, type: QuickPaneType | null = null): void {
    Object.assign(panePalette, { target, type, open: true })
  },
})

/** Whether the pane or tab still exists, and whether it may be filled or replaced. */
export function isPaneTargetOpen({ state }: Velmora, { tabId, paneId, replace }: PaneTarget): boolean {
  const tab = findWorkspaceTab(state, tabId)
  if (!tab || !paneId) return !!tab && !tab.root
  const leaf = findLeaf(tab.root, paneId)
  return !!leaf && (replace || !leaf.binding)
}

/** Returns the project of most panes in the tab. For an empty tab, returns the project to whose tabs it belongs. */
export function getTabProjectId(store: Velmora, tabId: string): string | null {
  const tab = findWorkspaceTab(store.state, tabId)
  return store.getLayoutProject(tab?.root ?? null)?.id ?? tab?.spaceProjectId ?? null
}

/** Lists what can be opened in a pane, for one project and one kind of content if given. */
export function buildEmptyPaneActionGroups(
  store: Velmora,
  target: PaneTarget,
  { projectId, type }: { projectId: string | null; type: QuickPaneType | null },
): CommandPaletteGroup[] {
  const source = { store, target, kbds: useShortcutKbds() }
  const isWanted = ({ forAnyProject, id, search }: CommandPaletteItem) =>
    (!projectId || forAnyProject || search?.projectId === projectId) && (!type || id.startsWith(type.prefix))
  return panePaletteGroups
    .map(({ build, ...group }) => ({ ...group, items: build(source).filter(isWanted) }))
    .filter(({ items }) => items.length)
}
export function listQuickPaneItems(
  store: Velmora,
  target: PaneTarget,
  type: QuickPaneType,
): CommandPaletteItem[] {
  const projectId = getTabProjectId(store, target.tabId)
  return buildEmptyPaneActionGroups(store, target, { projectId, type }).flatMap(({ items }) => items)
}

/** Opens the only item of this kind, or shows a list if there are several. Returns false if there is none. */
export function runQuickPaneType(store: Velmora, target: PaneTarget, type: QuickPaneType): boolean {
  const [first, ...more] = listQuickPaneItems(store, target, type)
  if (!first) return false
  if (!type.direct || more.length) panePalette.openFor(target, type)
  else void runPaletteAction(store, first)
  return true
}

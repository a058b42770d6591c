import { computed, type ComputedRef, type Ref } from 'vue'
import { findPaneNode } from '@/model/workspace/tabs/tab-lookup.ts'
import { doByItself, isAtField } from '@/platform/hand.ts'
import { useSettledValue } from '@/store/app/settled-value.ts'
import { createBackgroundStore } from '@/store/assistant/background-store.ts'
import { commandNews } from '@/store/git/command-news.ts'
import { useVelmora, type Velmora } from '@/store/useVelmora.ts'
import { useShortcutKbds } from '../shortcuts/shortcut-labels.ts'
import type { CommandPaletteGroup, CommandPaletteItem, PaletteSource } from './palette-item.ts'
import { palette } from './palette-store.ts'
import { buildAiItems } from './providers/ai.ts'
import { buildAutomationItems } from './providers/automations.ts'
import { buildExtensionCommandItems, buildExtensionPaneItems } from './providers/extensions.ts'
import { buildGitItems } from './providers/git.ts'
import { buildHelpItems } from './providers/help.ts'
import { buildKeyCommandItems } from './providers/key-commands.ts'
import { buildLibraryItems } from './providers/library.ts'
import { type FindMenuItems, readMenus } from './providers/menus.ts'
import {
  buildInstallItems,
  buildPackageItems,
  buildProjectItems,
  buildScriptItems,
} from './providers/projects.ts'
import { buildPullRequestItems } from './providers/pull-requests.ts'
import { buildSettingsItems } from './providers/settings.ts'
import { buildSpaceItems } from './providers/spaces.ts'
import { buildSystemItems } from './providers/system.ts'
import { buildTaskItems } from './providers/tasks.ts'
import { buildTemplateItems } from './providers/templates.ts'
import { buildWorkspaceItems } from './providers/workspaces.ts'

interface PaletteGroupRow extends Omit<CommandPaletteGroup, 'items'> {
  build: (source: PaletteSource) => CommandPaletteItem[]
}
/** The groups of the command palette, in the order in which they are shown. To add items for a feature, add a group here. */
const paletteGroups: readonly PaletteGroupRow[] = [
  { id: 'spaces', label: 'Spaces', build: buildSpaceItems },
  { id: 'workspaces', label: 'Workspaces', build: buildWorkspaceItems },
  { id: 'templates', label: 'Templates', searchOrder: 1, build: buildTemplateItems },
  { id: 'ai', label: 'AI', build: buildAiItems },
  { id: 'automations', label: 'Automations', build: buildAutomationItems },
  { id: 'library', label: 'Library', build: buildLibraryItems },
  {
    id: 'git',
    label: 'Git',
    build: source => [...buildGitItems(source), ...buildPullRequestItems(source)],
  },
  { id: 'tasks', label: 'Tasks', build: buildTaskItems },
  {
    id: 'system',
    label: 'System',
    build: source => [
      ...buildExtensionPaneItems(source),
      ...buildSystemItems(source),
      ...buildKeyCommandItems(source),
    ],
  },
  { id: 'extensions', label: 'Extensions', build: buildExtensionCommandItems },
  { id: 'help', label: 'Help', build: buildHelpItems },
  { id: 'scripts', label: 'Scripts', searchOrder: -1, build: buildScriptItems },
  { id: 'install', label: 'Install dependencies', searchOrder: 1, build: buildInstallItems },
  { id: 'packages', label: 'Packages', searchOrder: 1, build: buildPackageItems },
  { id: 'projects', label: 'Projects', searchOrder: 1, build: buildProjectItems },
  { id: 'settings', label: 'Settings', searchOrder: 1, build: buildSettingsItems },
]

function splitExtensions(group: CommandPaletteGroup): CommandPaletteGroup[] {
  if (group.id !== 'extensions') return [group]
  const names = [...new Set(group.items.map(({ suffix }) => suffix ?? group.label))]
  return names.map(name => ({
    ...group,
    id: `${group.id}:${name}`,
    label: name,
    items: group.items.filter(({ suffix }) => (suffix ?? group.label) === name),
  }))
}

/** Builds the items of the command palette once, without updating them later. */
export function buildVelmoraCommandPaletteGroups(store: Velmora): CommandPaletteGroup[] {
  const source = { store, kbds: useShortcutKbds() }
  return paletteGroups.flatMap(({ build, ...group }) => splitExtensions({ ...group, items: build(source) }))
}
/** Builds the items of an open palette. A change of state only rebuilds those groups that depend on it. */
export function createVelmoraCommandPaletteGroups(): ComputedRef<CommandPaletteGroup[]> {
  const source = { store: useVelmora(), kbds: useShortcutKbds() }
  const groups = paletteGroups.map(({ build, ...group }) =>
    computed(() => ({ ...group, items: build(source) })),
  )
  return computed(() => groups.flatMap(({ value }) => splitExtensions(value)))
}
/**
 * Makes the context menus of visible elements searchable in the palette. They are read again at most every 500 ms, as they may
 * change while the person types.
 */
export function usePaletteMenuItems(groups: Readonly<Ref<readonly CommandPaletteGroup[]>>): FindMenuItems {
  const read = () => ({ key: palette.key, find: readMenus(groups.value.flatMap(({ items }) => items)) })
  const known = useSettledValue(() => (palette.open ? read() : null), 500)
  return query => {
    // The person may type before the menus were read for the first time.
    const { find } = known.value?.key === palette.key ? known.value : read()
    return find(query)
  }
}

/** Lists all items including nested ones. A parent comes before its children. */
export function flattenVelmoraCommandPaletteItems(
  items: readonly CommandPaletteItem[],
): CommandPaletteItem[] {
  return items.flatMap(item => [item, ...flattenVelmoraCommandPaletteItems(item.children ?? [])])
}
function findVelmoraCommandPaletteItem(store: Velmora, id: string): CommandPaletteItem | null {
  const items = buildVelmoraCommandPaletteGroups(store).flatMap(group => group.items)
  return flattenVelmoraCommandPaletteItems(items).find(item => item.id === id && !item.disabled) ?? null
}
/** How long an automation waits for a command, in milliseconds. A command such as push may take minutes. */
const LONGEST_ANSWER_MS = 45_000
/**
 * Runs a command of the palette for an automation. The focus stays where it is, unless a person has started the automation
 * (`focus`) and isn't typing.
 */
export async function runPaletteCommand(store: Velmora, id: string, focus = false): Promise<void> {
  const { activePaneId, state } = store
  const { paneFocusRequest } = state
  const paneId = activePaneId.value
  const isWriting = isAtField()
  const mayTakeFocus = focus && !isWriting
  const item = findVelmoraCommandPaletteItem(mayTakeFocus ? store : createBackgroundStore(store), id)
  if (!item) throw new Error(`Command palette item not found: ${id}`)
  const work = mayTakeFocus ? item.onSelect?.() : doByItself(() => item.onSelect?.())
  if (!mayTakeFocus) {
    // The command may have activated another tab. If the person was typing, the previous tab is shown again.
    const left = isWriting && paneId && findPaneNode(state, paneId)
    if (left) store.focusPane(left.tab.id, paneId)
    state.paneFocusRequest = paneFocusRequest
  }
  if (work === false) throw new Error(`“${item.label}” had nothing to do in the window.`)
  // Waits for the command, because the automation's next step may need its result, such as a checked out branch.
  await whenDone(item, work)
}
/**
 * Waits for a command that was just started. Throws if it failed: the command itself only returns false, and shows the reason to
 * the person.
 */
export async function whenDone(item: CommandPaletteItem, work: unknown): Promise<void> {
  const known = commandNews.map(({ failure }) => failure)
  if ((await inTime(item, work)) !== false) return
  const news = commandNews.findLast(({ failure }) => !known.includes(failure))
  throw new Error(
    news?.failure ? `${news.name} failed: ${news.failure.message}` : `“${item.label}” wasn't done.`,
  )
}
async function inTime({ label }: CommandPaletteItem, work: unknown): Promise<unknown> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const tooLong = new Promise<never>((_, reject) => {
    const late = new Error(
      `"${label}" took longer than ${LONGEST_ANSWER_MS / 1000} seconds. It may still be running.`,
    )
    timer = setTimeout(reject, LONGEST_ANSWER_MS, late)
  })
  return Promise.race([work, tooLong]).finally(() => clearTimeout(timer))
}

import type { Velmora } from '@/store/useVelmora.ts'

export type PaletteItemKind =
  | 'system'
  | 'ai'
  | 'git'
  | 'script'
  | 'package'
  | 'project'
  | 'install'
  | 'setting'
  | 'workspace'
  | 'task'
  | 'template'
  | 'automation'
  | 'library'
export type PaletteFieldKey =
  | 'label'
  | 'context'
  | 'suffix'
  | 'project'
  | 'group'
  | 'description'
  | 'path'
  | 'command'
  | 'cwd'
  | 'detail'

export interface PaletteSearchInfo {
  /** The project to which the item belongs. If that project is active (`getPaletteProjectId`), the item comes before equally good matches. */
  projectId?: string | null
  /** Whether the item opens a whole page of the settings. It then comes first if the person types the page's name. */
  isPage?: boolean
  /** Whether the item only leads to the setting of a command's shortcut. */
  isForKeys?: boolean
  /** Whether the item acts on what is selected. It then comes before items with the same name. */
  isInHand?: boolean
  /** Whether the item comes from a context menu. It then comes after commands that match equally well. */
  isFromMenu?: boolean
  /** Words of which the person must type one to find the item. For items that act on several things or can't be undone. */
  onlyFor?: string
  /** Texts in which the item is searched. They are added to those that are displayed, or replace them. */
  fields?: Partial<Record<PaletteFieldKey, string | readonly (string | undefined)[]>>
}

/** An item of the command palette. Automations store its id, which must therefore never change. */
export interface CommandPaletteItem {
  id: string
  /** Items for settings are only shown in search results. */
  kind: PaletteItemKind
  label: string
  description?: string
  suffix?: string
  icon?: string
  /** The shortcut that does the same, as a list of keys. */
  kbds?: string[]
  disabled?: boolean
  pinned?: boolean
  /** The item is only offered while nothing better was found. It isn't kept selected, as a better match may still be loading. */
  isLastResort?: boolean
  /** Whether the palette stays open after the item was chosen, to show the result. */
  keepsOpen?: boolean
  /** Whether the item opens a pane. A middle click then opens it in a new tab. */
  paneOpen?: boolean
  /** Whether the item is listed for every project when the content of a pane is chosen. */
  forAnyProject?: boolean
  /** Choosing the item lists these items instead of running an action. */
  children?: CommandPaletteItem[]
  placeholder?: string
  search?: PaletteSearchInfo
  /** Called when the item is highlighted, to load the data that it will need. */
  prepare?: () => void
  onSelect?: () => unknown
}
export interface CommandPaletteGroup {
  id: string
  label: string
  /** The order of groups whose items match equally well. The lowest number comes first; 0 by default. */
  searchOrder?: number
  items: CommandPaletteItem[]
}

/** Input of the functions that build items. */
export interface PaletteSource {
  store: Velmora
  kbds: (commandId: string) => string[]
}

interface SystemItem extends Pick<
  CommandPaletteItem,
  'label' | 'description' | 'suffix' | 'disabled' | 'kbds' | 'onSelect'
> {
  id: string
  icon: string
  keywords: string | readonly string[]
  onlyFor?: string
  projectId?: string
}
/** Builds an item for a command of the application or, with `projectId`, of a project. */
export function buildSystemPaletteItem({
  id,
  icon,
  keywords,
  onlyFor,
  projectId,
  ...shown
}: SystemItem): CommandPaletteItem {
  return {
    ...shown,
    id: `system:${id}`,
    kind: 'system',
    icon: `i-lucide-${icon}`,
    search: { onlyFor, projectId, fields: { context: keywords, command: keywords } },
  }
}

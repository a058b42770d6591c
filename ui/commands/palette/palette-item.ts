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
  /** Items of this project rank first among equal matches if it is the active one. */
  projectId?: string | null
  /** The item opens a whole settings page and has its name, so it ranks first for that name. */
  isPage?: boolean
  /** The item leads to the shortcut setting of a command. */
  isForKeys?: boolean
  /** The item acts on the current selection, so it ranks before items with the same name. */
  isInHand?: boolean
  /** The item comes from a visible menu and ranks behind equally good commands. */
  isFromMenu?: boolean
  /** The item is found only by queries with one of these words, as it acts on several things or can't be undone. */
  onlyFor?: string
  /** Additional search texts, or replacements for displayed ones. */
  fields?: Partial<Record<PaletteFieldKey, string | readonly (string | undefined)[]>>
}

/** An item of the palette. Automations store its id, which must stay the same across versions. */
export interface CommandPaletteItem {
  id: string
  /** Settings are listed only in search results. */
  kind: PaletteItemKind
  label: string
  description?: string
  suffix?: string
  icon?: string
  /** The equivalent shortcut. */
  kbds?: string[]
  disabled?: boolean
  pinned?: boolean
  /** Not remembered as the selection, as a better match may still load. */
  isLastResort?: boolean
  /** The palette stays open and shows the result. */
  keepsOpen?: boolean
  /** A middle click opens the pane in a new tab. */
  paneOpen?: boolean
  /** Shown for every project in the pane palette. */
  forAnyProject?: boolean
  /** If set, choosing the item lists these. */
  children?: CommandPaletteItem[]
  placeholder?: string
  search?: PaletteSearchInfo
  /** Preloads data when the item is highlighted. */
  prepare?: () => void
  onSelect?: () => unknown
}
export interface CommandPaletteGroup {
  id: string
  label: string
  /** Order of groups with equally good matches, lowest first; 0 by default. */
  searchOrder?: number
  items: CommandPaletteItem[]
}

/** Dependencies of the functions that build items. */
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
/** Builds an item for a command of the application itself. */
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

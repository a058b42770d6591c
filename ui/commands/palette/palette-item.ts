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
  /** Whose items go first among equals when the person works in it. */
  projectId?: string | null
  /** All of a page of the settings, and called like it: who types that name wants to see it. */
  isPage?: boolean
  /** A row that sets the keys of a command. */
  isForKeys?: boolean
  /** It acts on what is marked where the person is, and goes before what is called alike. */
  isInHand?: boolean
  /** It stands in some menu in sight, and goes behind the commands that fit as well. */
  isFromMenu?: boolean
  /** It acts on more than one thing at once, or can't be taken back: only who says one of these words means it. */
  onlyFor?: string
  /** What is searched besides the texts that are shown, or in place of one of them. */
  fields?: Partial<Record<PaletteFieldKey, string | readonly (string | undefined)[]>>
}

/** One thing that the palette finds and does. Automations store its id, which stays the same across versions. */
export interface CommandPaletteItem {
  id: string
  /** A setting is only listed when it is searched for. */
  kind: PaletteItemKind
  label: string
  description?: string
  suffix?: string
  icon?: string
  /** The keys that do the same. */
  kbds?: string[]
  disabled?: boolean
  pinned?: boolean
  /** For what isn't found otherwise: it isn't meant as long as more may be found. */
  isLastResort?: boolean
  /** The list stays, and shows what came of it. */
  keepsOpen?: boolean
  /** A middle click opens it in a new tab. */
  paneOpen?: boolean
  /** It opens nothing, however long it takes: who writes on does so where they were. */
  staysHere?: boolean
  /** It suits a pane of any project. */
  forAnyProject?: boolean
  /** Chosen, an item with children shows these instead of doing something. */
  children?: CommandPaletteItem[]
  placeholder?: string
  search?: PaletteSearchInfo
  /** Begins to read what it will show, while the person still looks at its name. */
  prepare?: () => void
  onSelect?: () => unknown
}
export interface CommandPaletteGroup {
  id: string
  label: string
  /** Where a search finds items of several groups equally good, those of the lowest go first; 0 without one. */
  searchOrder?: number
  items: CommandPaletteItem[]
}

/** What the items are made from. */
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
  /** Further words under which it is found. */
  keywords: string | readonly string[]
  onlyFor?: string
  projectId?: string
}
/** For what belongs to the application itself. */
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

export type PaletteFieldKey =
  | 'label'
  | 'context'
  | 'suffix'
  | 'project'
  | 'group'
  | 'description'
  | 'path'
  | 'command'

/** One thing that the palette finds and does. Ids are stored by others and stay the same across versions. */
export interface PaletteItem {
  id: string
  label: string
  description?: string
  suffix?: string
  icon: string
  /** The keys that do the same. */
  kbds?: string[]
  disabled?: boolean
  pinned?: boolean
  /** A setting is only listed when it is searched for. */
  isSetting?: boolean
  /** A setting that only names the keys of a command. */
  isKeySetting?: boolean
  projectId?: string | null
  /** What is searched besides what is shown. */
  fields?: Partial<Record<PaletteFieldKey, string>>
  /** Chosen, an item with children shows these instead of doing something. */
  children?: PaletteItem[]
  placeholder?: string
  onSelect?: () => unknown
}
export interface PaletteGroup {
  id: string
  label: string
  items: PaletteItem[]
}

import type { RemoteControlPermission } from '@shared/remote-control/permissions.ts'

/** What a menu says of one thing that can be done; who shows the menu does it. */
export interface MenuEntry<Action> {
  label: string
  description?: string
  icon?: string
  /** Absent where the entry only opens further ones. */
  action?: Action
  /** The command whose keys do the same. */
  command?: string
  /** It isn't offered to a paired device that may not do it. */
  needs?: RemoteControlPermission
  color?: 'error'
  disabled?: boolean
  /** It is being done right now. */
  loading?: boolean
  /** A middle click opens it in a new tab. */
  opensPane?: boolean
  children?: MenuGroups<Action>
}
export type MenuGroups<Action> = readonly (readonly MenuEntry<Action>[])[]

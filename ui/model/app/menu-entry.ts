import type { RemoteControlPermission } from '@shared/remote-control/permissions.ts'

export interface MenuEntry<Action> {
  label: string
  description?: string
  icon?: string
  /** Absent if the entry only opens a submenu. */
  action?: Action
  /** The command with the same effect, whose shortcut is shown. */
  command?: string
  /** Hidden on a paired device without this permission. */
  needs?: RemoteControlPermission
  color?: 'error'
  disabled?: boolean
  loading?: boolean
  /** A middle click runs the action in a new tab. */
  opensPane?: boolean
  children?: MenuGroups<Action>
}
export type MenuGroups<Action> = readonly (readonly MenuEntry<Action>[])[]

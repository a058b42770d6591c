/*
 * Reads and changes a whole group of remote control permissions as one checkbox. Both directions
 * use the same filtered entries, so excluded permissions neither affect the state nor get changed.
 */
import {
  type RemoteControlPermissionEntry,
  type RemoteControlPermissionGroup,
  remoteControlPermissionsInGroup,
} from '@shared/remote-control/permissions.ts'
import type { RemoteControlPermissions } from '@shared/settings/agent-settings.ts'

/** The permissions that the setup grants for a group: all except for destructive ones. */
const setupPermissionEntries = (group: RemoteControlPermissionGroup): RemoteControlPermissionEntry[] =>
  remoteControlPermissionsInGroup(group).filter(entry => !entry.excludeFromSetup)

export function setupPermissionGroupState(
  granted: RemoteControlPermissions,
  group: RemoteControlPermissionGroup,
): boolean | 'indeterminate' {
  const entries = setupPermissionEntries(group)
  const count = entries.filter(({ key }) => granted[key]).length
  // With three entries, one granted gives 'indeterminate', none gives false and three give true. A
  // group without entries also gives true, because 0 equals 0.
  return count === entries.length || (count > 0 && 'indeterminate')
}

export const withSetupPermissionGroup = (
  granted: RemoteControlPermissions,
  group: RemoteControlPermissionGroup,
  isGranted: boolean,
): RemoteControlPermissions => ({
  ...granted,
  ...Object.fromEntries(setupPermissionEntries(group).map(({ key }) => [key, isGranted])),
})

import { isPermissionGranted, type RemoteControlPermission } from '@shared/remote-control/permissions.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'

/** On the desktop everything may be done, on a paired device what was granted. */
export const hasRemoteControlPermission = (
  { remoteControlPermissions }: Pick<AppSettings, 'remoteControlPermissions'>,
  permission: RemoteControlPermission,
): boolean => !isRemoteControlClient() || isPermissionGranted(remoteControlPermissions, permission)

/** A script may hold any command, so who writes one needs the right to type it as well. */
export const canManageScripts = (settings: Pick<AppSettings, 'remoteControlPermissions'>): boolean =>
  hasRemoteControlPermission(settings, 'allowProjectManagement') &&
  hasRemoteControlPermission(settings, 'allowTerminals')

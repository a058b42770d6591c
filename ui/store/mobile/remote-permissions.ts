import { isPermissionGranted, type RemoteControlPermission } from '@shared/remote-control/permissions.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'

/** Whether this device may do something. Always true on the desktop; a paired device needs the permission. */
export const hasRemoteControlPermission = (
  { remoteControlPermissions }: Pick<AppSettings, 'remoteControlPermissions'>,
  permission: RemoteControlPermission,
): boolean => !isRemoteControlClient() || isPermissionGranted(remoteControlPermissions, permission)

/** Whether this device may change scripts. A script can run any command, so the permission for terminals is needed, too. */
export const canManageScripts = (settings: Pick<AppSettings, 'remoteControlPermissions'>): boolean =>
  hasRemoteControlPermission(settings, 'allowProjectManagement') &&
  hasRemoteControlPermission(settings, 'allowTerminals')

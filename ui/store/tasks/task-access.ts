/*
 * Derives what the current page may do with tasks from the settings and from whether it runs on a
 * paired device. `resolveTaskAccess` builds the full set of permissions, and the other functions
 * answer their questions from that set, either once for given settings or as computed values.
 */
import {
  type RemoteControlPermission,
  remoteControlPermissionCatalog,
} from '@shared/remote-control/permissions.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import {
  isTaskActionAllowed,
  type TaskAccess,
  type TaskAction,
  type TaskActionContext,
  taskAccessCanRead,
  taskAccessCanWrite,
} from '@shared/tasks/task-permissions.ts'
import { computed, type ComputedRef } from 'vue'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import type { AppState } from '@/model/app/app-state.ts'

type Settings = Pick<AppSettings, 'remoteControlPermissions'>

/** Returns what this page may do with tasks: everything on the computer, only what was granted on a paired device. */
export function resolveTaskAccess({ remoteControlPermissions: granted }: Settings): TaskAccess {
  const remote = isRemoteControlClient()
  // A permission that is missing counts as denied on a paired device: if only `allowTaskRead` is
  // granted, every other key becomes false. On the computer, all keys of the catalog are true,
  // whatever the settings say.
  const permissions = remoteControlPermissionCatalog.map(({ key }) => [
    key,
    !remote || granted?.[key] === true,
  ])
  return { remote, permissions: Object.fromEntries(permissions) as Record<RemoteControlPermission, boolean> }
}
export function canReadTasks(settings: Settings): boolean {
  return taskAccessCanRead(resolveTaskAccess(settings))
}

export interface UsedTaskAccess {
  access: ComputedRef<TaskAccess>
  canRead: ComputedRef<boolean>
  canWrite: ComputedRef<boolean>
  allows: (action: TaskAction, context: TaskActionContext) => boolean
}
export function useTaskAccess({ state }: { state: AppState }): UsedTaskAccess {
  const access = computed(() => resolveTaskAccess(state.settings))
  return {
    access,
    canRead: computed(() => taskAccessCanRead(access.value)),
    canWrite: computed(() => taskAccessCanWrite(access.value)),
    // Reads the access at the time of the call, so a function that was handed out earlier still
    // follows later changes to the settings.
    allows: (action, context) => isTaskActionAllowed(action, access.value, context),
  }
}

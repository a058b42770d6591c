/*
 * Keeps the remote control connection's status and the list of paired devices in one reactive
 * object. Both are loaded from the backend at first; later, an event carries the new status, while
 * a device event makes the list load again.
 */
import { reactive } from 'vue'
import type { RemoteControlConnectionStatus, RemoteDevice } from '@shared/contract/mobile.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { StoreArea } from '../app/store-area.ts'
import { lateArea } from '../late-area.ts'

interface RemoteControl {
  status: RemoteControlConnectionStatus
  retrying: boolean
  error: string | null
  devices: RemoteDevice[]
}
interface RemoteControlOperations {
  remoteControl: RemoteControl
  retryRemoteControlConnection: () => Promise<boolean>
  removeRemoteDevice: (deviceId: string) => Promise<void>
}

function createRemoteControlArea(): StoreArea<RemoteControlOperations> {
  const remoteControl = reactive<RemoteControl>({
    status: { state: 'signedOut', lastConnectedAt: null, lastError: null, authFailure: false },
    retrying: false,
    error: null,
    devices: [],
  })
  function apply(status: RemoteControlConnectionStatus): void {
    // Changes the existing object, because the interface holds a reference to it. A new status
    // also clears an earlier error.
    Object.assign(remoteControl, { status, error: null })
  }
  // Stores a failure in `error` instead of rejecting. This is why `retrying` is reset even after a
  // failed retry.
  async function attempt(work: () => Promise<void>): Promise<void> {
    await work().catch((error: unknown) => {
      remoteControl.error = toErrorMessage(error)
    })
  }
  const loadStatus = () =>
    attempt(async () => apply(await invokeBackend('get_remote_control_connection_status')))
  const loadDevices = () =>
    attempt(async () => {
      remoteControl.devices = await invokeBackend('list_remote_devices')
    })

  return {
    operations: {
      remoteControl,
      async retryRemoteControlConnection() {
        remoteControl.retrying = true
        await attempt(async () => apply(await invokeBackend('retry_remote_control_connection')))
        remoteControl.retrying = false
        // A failed retry leaves the old status in place, which may still say `connected`, so the
        // error is checked as well.
        return !remoteControl.error && remoteControl.status.state === 'connected'
      },
      async removeRemoteDevice(deviceId) {
        // A failed removal rejects to the caller, but a failed reload afterwards only sets
        // `error`.
        await invokeBackend('remove_remote_device', { deviceId })
        await loadDevices()
      },
    },
    events: { 'remote-control-connection:changed': apply, 'remote-devices:changed': loadDevices },
    loads: { load: [loadStatus, loadDevices] },
  }
}
export const useRemoteControl = lateArea(createRemoteControlArea)

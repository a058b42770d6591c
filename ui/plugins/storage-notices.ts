import { watch } from 'vue'
import {
  getActivePlatformAdapter,
  invokeBackend,
  subscribeBackendEvent,
  useToastQueue,
} from '@/platform/backend-bridge.ts'
import { state } from '@/store/app/state.ts'

/** If stored data was damaged, a toast says so, and what has happened to the data. */
export function installStorageNotices(): void {
  async function show(): Promise<void> {
    // The backend reports each problem only once. While the page can't show it yet, it must not ask.
    if (!state.ready) return
    for (const { title, message, keptCopy, failed } of await invokeBackend('take_storage_notices'))
      useToastQueue().add({
        title,
        description: keptCopy ? `${message} Original kept at ${keptCopy}` : message,
        icon: 'i-lucide-life-buoy',
        color: failed ? 'error' : 'warning',
        duration: 0,
      })
  }
  // If a request fails, the next one gets the same notices, because the backend keeps them until they are fetched.
  const take = () => void show().catch(() => {})
  void subscribeBackendEvent('storage-notices:added', take)
  getActivePlatformAdapter().connectivity.onReady(take)
  watch(() => state.ready, take)
}

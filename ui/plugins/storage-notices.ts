import { watch } from 'vue'
import {
  getActivePlatformAdapter,
  invokeBackend,
  subscribeBackendEvent,
  useToastQueue,
} from '@/platform/backend-bridge.ts'
import { state } from '@/store/app/state.ts'

/** Tells the person when stored records were damaged and what became of them. */
export function installStorageNotices(): void {
  async function show(): Promise<void> {
    // Each notice is given out once: only the window that can keep it on screen may take it.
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
  // Notices wait in the backend, so a request that fails is made up for by the next one.
  const take = () => void show().catch(() => {})
  void subscribeBackendEvent('storage-notices:added', take)
  getActivePlatformAdapter().connectivity.onReady(take)
  watch(() => state.ready, take)
}

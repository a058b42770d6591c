import { watch } from 'vue'
import {
  getActivePlatformAdapter,
  invokeBackend,
  subscribeBackendEvent,
  useToastQueue,
} from '@/platform/backend-bridge.ts'
import { state } from '@/store/app/state.ts'

/** Shows a toast if stored records were damaged, and what happened to them. */
export function installStorageNotices(): void {
  async function show(): Promise<void> {
    // The backend returns each notice only once, so a page that can't show it yet must not fetch it.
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
  // Notices stay in the backend until they are fetched, so the next request gets those of a failed one.
  const take = () => void show().catch(() => {})
  void subscribeBackendEvent('storage-notices:added', take)
  getActivePlatformAdapter().connectivity.onReady(take)
  watch(() => state.ready, take)
}

import type { App } from 'vue'
import {
  getActivePlatformAdapter,
  invokeBackend,
  subscribeBackendEvent,
  useToastQueue,
} from '@/platform/backend-bridge.ts'

/** Tells the person when stored records were damaged and what became of them. */
export function installStorageNotices(_app: App): void {
  async function show(): Promise<void> {
    for (const { message, keptCopy } of await invokeBackend('take_storage_notices'))
      useToastQueue().add({
        title: 'Saved data recovered',
        description: keptCopy ? `${message} Original kept at ${keptCopy}` : message,
        icon: 'i-lucide-life-buoy',
        color: 'warning',
        duration: 0,
      })
  }
  // Notices wait in the backend, so a request that fails is made up for by the next one.
  const take = () => void show().catch(() => {})
  void subscribeBackendEvent('storage-notices:added', take)
  getActivePlatformAdapter().connectivity.onReady(take)
}

import { watch } from 'vue'
import type { UpdateState } from '@/model/app/state.ts'
import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { state } from '@/store/app/state.ts'
import { useVelmora } from '@/store/useVelmora.ts'

type Key = 'available-version' | 'available-notes' | 'last-version' | `notified.${string}`

const address = (key: Key) => `orvo.updates.${key}`
/** Notices already shown. Used if the browser can't store them, so that each is still shown only once. */
const remembered = new Map<Key, string>()
function read(key: Key): string | null {
  try {
    return remembered.get(key) ?? localStorage.getItem(address(key))
  } catch {
    return null
  }
}
function remember(key: Key, value: string): void {
  remembered.set(key, value)
  try {
    localStorage.setItem(address(key), value)
  } catch {
    // The browser's storage is full or disabled.
  }
}

/** When a new version is available, a toast says so. This happens only once for each version. */
function announceUpdate({ status, availableVersion: version, releaseNotes }: UpdateState): void {
  if (!version || (status !== 'restartRequired' && status !== 'manual_update')) return
  remember('available-version', version)
  remember('available-notes', releaseNotes)
  if (read(`notified.${version}`)) return
  remember(`notified.${version}`, '1')
  const isManual = status === 'manual_update'
  useToastQueue().add({
    title: `Orvo ${version} is ${isManual ? 'available' : 'ready'}`,
    description: releaseNotes || undefined,
    duration: 0,
    actions: [
      {
        label: isManual ? 'Download' : 'Restart to update',
        onClick() {
          const { update } = state
          if (update.availableVersion === version && update.status === status)
            void useVelmora().installAvailableUpdate()
        },
      },
      { label: 'Later', color: 'neutral', variant: 'outline' },
    ],
  })
}
/** After the first start of a new version, a toast shows its release notes. */
function announceNewVersion(version: string): void {
  const last = read('last-version')
  remember('last-version', version)
  if (!last || last === version) return
  const notes = read('available-version') === version && read('available-notes')
  useToastQueue().add({ title: `Updated to v${version}`, description: notes || undefined })
}

export function installUpdateNotices(): void {
  watch(
    () => state.ready && { ...state.update },
    update => update && announceUpdate(update),
  )
  watch(
    () => state.ready,
    async () => announceNewVersion(await getActivePlatformAdapter().app.getVersion()),
    { once: true },
  )
}

import type { SidecarBridge } from '@shared/bridge-channels.ts'
import type { UpdateStatus } from '@shared/update-types.ts'
import type { PlatformAdapter } from './platform-adapter.ts'

const OFFERED = new Set<UpdateStatus['state']>(['downloading', 'downloaded', 'manual_update'])
const HOPELESS = new Set<UpdateStatus['state']>(['error', 'disabled', 'unsupported', 'manual_update'])

export function createDesktopUpdater({
  updates,
}: Pick<SidecarBridge, 'updates'>): PlatformAdapter['updater'] {
  let last: UpdateStatus | null = null
  const remember = (status: UpdateStatus) => (last = status)

  /** Waits until the update is downloaded. Rejects if nothing is being downloaded. */
  async function downloaded(): Promise<void> {
    if (last?.state === 'downloaded') return
    let stop = () => {}
    try {
      await new Promise<void>((resolve, reject) => {
        stop = updates.onStatus(status => {
          remember(status)
          if (status.state === 'downloaded') resolve()
          else if (HOPELESS.has(status.state))
            reject(new Error(status.message ?? 'Update cannot be installed'))
        })
        updates.getStatus().then(status => {
          const { state, message } = remember(status)
          if (state === 'downloaded') resolve()
          else if (state !== 'downloading' && state !== 'checking')
            reject(new Error(message ?? 'No update is downloading'))
        }, reject)
      })
    } finally {
      stop()
    }
  }
  return {
    get supported() {
      return last?.supported ?? false
    },
    getStatus: async () => remember(await updates.getStatus()),
    subscribe: handler => updates.onStatus(status => handler(remember(status))),
    install: async () => remember(await updates.install()),
    async check() {
      const status = remember(await updates.check())
      return {
        status,
        available: OFFERED.has(status.state),
        version: status.version ?? undefined,
        notes: status.notes,
        async downloadAndInstall() {
          await downloaded()
          remember(await updates.install())
        },
      }
    },
  }
}

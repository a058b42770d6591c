/*
 * Connects the update service to the host: it finds out how Orvo was installed, gives the service
 * its callbacks and answers the page's update requests from it. Settings and feeds are both read
 * through the sidecar, so these reads reject while the backend isn't ready.
 */
import { dirname } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { BridgeEvents } from '@shared/bridge-channels.ts'
import type { FeedAnswer } from '@shared/contract/app.ts'
import { APP_VERSION } from '@shared/version.ts'
import { buildStamps } from '../build-stamps.ts'
import type { Answer } from '../request-handlers.ts'
import type { Sidecar } from '../sidecar.ts'
import { detectInstallKind, readInstallation } from './install-kind.ts'
import { checkManualUpdate } from './manual-check.ts'
import { parseUpdateSettings } from './update-feed.ts'
import { createUpdateService, type UpdateService } from './update-service.ts'

export function startHostUpdateService(
  answer: Answer,
  sidecar: Sidecar,
  publish: (...args: BridgeEvents['updates:status']) => void,
): UpdateService {
  const installation = readInstallation(dirname(fileURLToPath(import.meta.url)))
  // For example, a Flatpak is packaged, neither manual nor supported, so it gets no manual check,
  // whereas a development build gets one because it isn't packaged.
  const kind = detectInstallKind(installation)
  // Orvo can't replace itself here, so the person is notified of new versions, unless the system handles updates.
  const isTold = kind.manual || kind.supported || !installation.packaged
  const read = async (address: string) =>
    (await sidecar.invoke('read_update_feed', { address })) as FeedAnswer
  const service = createUpdateService({
    kind,
    officialUrl: buildStamps.updateUrl ?? '',
    publish,
    // Asks the backend on each call instead of keeping a copy, so changed settings apply to the
    // next read.
    readSettings: async () => {
      const { updates } = (await sidecar.invoke('get_settings')) as { updates?: unknown }
      return parseUpdateSettings(updates)
    },
    checkManually: isTold ? feed => checkManualUpdate(feed, APP_VERSION, read) : undefined,
  })
  answer('updates:getStatus', () => service.refresh())
  answer('updates:check', () => service.check())
  // Updates are never downloaded, so there is nothing to install.
  answer('updates:install', () => service.refresh())
  service.start()
  return service
}

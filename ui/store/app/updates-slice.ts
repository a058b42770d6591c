/*
 * Keeps the page's update state in step with the host's updater and carries out the person's wish
 * to check or install. Statuses reach the page through events, a silent read or a full check, and
 * all are translated in one place into the shared `update` object. That object's status then
 * decides what may happen next: a manual update leads to the download page, and only
 * `restartRequired` leads to an installation. Errors are caught and end up in the state, while the
 * caller gets false.
 */
import type { ActivityItem } from '@shared/contract/app.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { UpdateStatus } from '@shared/update-types.ts'
import type { AppState } from '@/model/app/app-state.ts'
import type { UpdateState } from '@/model/app/state.ts'
import { getActivePlatformAdapter, hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import type { UpdateCheck } from '@/platform/platform-adapter.ts'
import { askConfirmation } from './confirmation.ts'

export interface UpdatesSlice {
  /**
   * With `silent`, only reads the last result if the host program checks for updates by itself. Resolves with false if the check
   * fails.
   */
  checkForUpdates: (options?: { silent?: boolean }) => Promise<boolean>
  /** Installs the update. If it is downloaded, the application restarts; otherwise, the download page is opened. */
  installAvailableUpdate: () => Promise<boolean>
}

/**
 * Only the states that the page names differently. Others pass unchanged, so `downloaded` becomes
 * `restartRequired`, but `manual_update` stays as it is.
 */
const PAGE_STATUS: Partial<Record<UpdateStatus['state'], UpdateState['status']>> = {
  downloaded: 'restartRequired',
  up_to_date: 'upToDate',
}
const ACTIVITY_LABELS: Record<ActivityItem['kind'], string> = {
  script: 'Script',
  customScript: 'Script',
  shell: 'Terminal',
  aiThread: 'AI turn',
  automation: 'Automation',
}

/**
 * Sets each of these fields anew, so that nothing is left of an earlier status, such as its error
 * or download address.
 */
function applyUpdateStatus(update: UpdateState, status: UpdateStatus): void {
  // `message` has two uses: with the state `error` it is the error, otherwise it explains why
  // updates aren't supported.
  const { state, supported, message } = status
  Object.assign(update, {
    status: PAGE_STATUS[state] ?? (state as UpdateState['status']),
    supported,
    unsupportedReason: supported || state === 'error' ? '' : (message ?? ''),
    downloadUrl: status.url ?? null,
    availableVersion: status.version,
    releaseNotes: status.notes ?? '',
    lastCheckedAt: status.lastCheckedAt,
    error: state === 'error' ? (message ?? 'Update failed') : '',
    downloadedBytes: status.downloadedBytes ?? 0,
    totalBytes: status.totalBytes ?? null,
  } satisfies Partial<UpdateState>)
}
/**
 * An item counts only if it is live and has a way to be stopped. A live script "dev" gives
 * "Script: dev".
 */
function listLiveStopLabels(items: readonly ActivityItem[]): string[] {
  return items
    .filter(({ live, stop }) => live && stop)
    .map(({ kind, label }) => `${ACTIVITY_LABELS[kind]}: ${label}`)
}

export function createUpdatesSlice(state: AppState): UpdatesSlice {
  const { update } = state
  const { app, opener, updater } = getActivePlatformAdapter()
  let checking: Promise<boolean> | null = null
  // The result of the last full check, kept because hosts without `updater.install` install
  // through it.
  let found: UpdateCheck | null = null
  let installing = false

  // Returns false so that callers can record an error and end in one statement.
  function fail(status: UpdateState['status'], error: unknown): false {
    Object.assign(update, { status, error: toErrorMessage(error) })
    return false
  }
  // Counts the events, so that `readStatus` can tell whether one overtook its request. If the
  // count goes from 3 to 4 meanwhile, the reply's status is dropped and only the version is used.
  let reports = 0
  updater.subscribe?.(status => {
    reports++
    applyUpdateStatus(update, status)
  })

  async function readStatus(getStatus: () => Promise<UpdateStatus>): Promise<boolean> {
    const before = reports
    try {
      const [version, status] = await Promise.all([app.getVersion(), getStatus()])
      update.currentVersionText = `v${version}`
      // If an event about the update arrived during the request, it is newer than the reply.
      if (before === reports) applyUpdateStatus(update, status)
      return true
    } catch (error) {
      return fail('error', error)
    }
  }
  async function check(): Promise<boolean> {
    try {
      update.status = 'checking'
      update.error = ''
      update.currentVersionText = `v${await app.getVersion()}`
      // Null when there is no update to offer. The status then depends on whether this host
      // supports updates at all.
      found = await updater.check()
      if (found) {
        applyUpdateStatus(update, found.status)
        // An error that the host reports as a status counts as a failed check, just like one that
        // is thrown.
        return found.status.state !== 'error'
      }
      update.status = updater.supported ? 'upToDate' : 'unsupported'
      update.unsupportedReason = updater.supported ? '' : 'Updates are unavailable on this host'
      return updater.supported
    } catch (error) {
      return fail('error', error)
    }
  }
  async function openDownload(): Promise<boolean> {
    if (!update.downloadUrl) return false
    try {
      await opener.openExternalUrl(update.downloadUrl)
      return true
    } catch (error) {
      // The status stays `manual_update`, so the person can try to open the page again.
      update.error = toErrorMessage(error)
      return false
    }
  }
  async function install(): Promise<boolean> {
    try {
      // If the list can't be read, nothing is installed, because it would be unknown what the
      // restart stops.
      const stopped = listLiveStopLabels(await invokeBackend('list_activity'))
      const confirmed =
        !stopped.length ||
        (await askConfirmation({
          title: 'Restart to update?',
          description: `Restarting will stop:\n${stopped.join('\n')}`,
          confirmLabel: 'Restart to update',
          cancelLabel: 'Later',
          confirmColor: 'error',
        }))
      // The status hasn't been touched yet, so after "Later" the update is still offered.
      if (!confirmed) return false
      update.status = 'installing'
      if (updater.install) await updater.install()
      else if (found) await found.downloadAndInstall()
      else throw new Error('No downloaded update is ready')
      return true
    } catch (error) {
      // Back from `installing` to `restartRequired`, the only status from which an installation
      // can be tried again.
      return fail('restartRequired', error)
    }
  }

  return {
    async checkForUpdates({ silent = false } = {}) {
      if (!hasBackend()) {
        update.currentVersionText ||= 'Desktop app only'
        return false
      }
      // Without `getStatus`, a silent call goes on to a full check.
      if (silent && updater.getStatus) return readStatus(() => updater.getStatus!())
      // A check would overwrite the status of a download or an installation that is under way or
      // waiting for the restart.
      if (['downloading', 'installing', 'restartRequired'].includes(update.status)) return false
      // `checking` isn't in the list above, so a second caller gets here and joins the running
      // check. It is cleared at the end, also after a failure, so that a later call checks anew.
      return (checking ??= check().finally(() => (checking = null)))
    },
    async installAvailableUpdate() {
      if (update.status === 'manual_update') return openDownload()
      // The status stays `restartRequired` while the question is open, so the flag is what keeps a
      // second click from asking again.
      if (installing || update.status !== 'restartRequired') return false
      installing = true
      return install().finally(() => (installing = false))
    },
  }
}

import { BackendUnavailableError } from '@shared/backend-health.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { UpdateSettings } from '@shared/settings/app-settings.ts'
import type { UpdateStatus } from '@shared/update-types.ts'
import type { InstallKind } from './install-kind.ts'
import { resolveUpdateFeed, type UpdateFeed } from './update-feed.ts'

const FIRST_CHECK_MS = 30_000
const LOOK_AGAIN_MS = 15 * 60_000
const HOUR_MS = 3_600_000
/** Retry delay while the backend is starting. */
const BACKEND_AWAY_MS = 5000

export interface UpdateServiceOptions {
  kind: InstallKind
  officialUrl: string
  readSettings: () => Promise<UpdateSettings>
  /** Absent if the system's package manager checks for new versions. */
  checkManually?: (feed: UpdateFeed) => Promise<Partial<UpdateStatus>>
  publish: (status: UpdateStatus) => void
}
export interface UpdateService {
  start(): void
  refresh(): Promise<UpdateStatus>
  check(): Promise<UpdateStatus>
  dispose(): void
}

export function createUpdateService(options: UpdateServiceOptions): UpdateService {
  const { kind, officialUrl, readSettings, checkManually, publish } = options
  let status: UpdateStatus = {
    state: 'idle',
    supported: false,
    version: null,
    percent: null,
    message: null,
    lastCheckedAt: null,
  }
  let isDisposed = false
  let isTicking = false
  let checking: Promise<UpdateStatus> | null = null
  let knownFeed: string | null = null
  let intervalMs = 4 * HOUR_MS
  let firstCheckAt = Infinity
  let lastCheckAt: number | null = null
  let timer: NodeJS.Timeout | undefined

  function set(patch: Partial<UpdateStatus>): void {
    const next = { ...status, ...patch }
    if (isDisposed || JSON.stringify(next) === JSON.stringify(status)) return
    status = next
    publish({ ...status })
  }

  async function currentFeed(): Promise<UpdateFeed | null> {
    const settings = isDisposed ? null : await readSettings()
    if (!settings || isDisposed) return null
    intervalMs = settings.checkIntervalHours * HOUR_MS
    const { feed, reason } = resolveUpdateFeed(settings, officialUrl)
    // An installation from source without a feed should not show an error.
    const isNobodysTask = !checkManually || (!kind.manual && settings.provider === 'official' && !officialUrl)
    if (settings.enabled && isNobodysTask) {
      set({ state: 'unsupported', message: kind.reason })
      return null
    }
    const nothingNew = { version: null, url: undefined, notes: undefined }
    if (!feed) {
      knownFeed = null
      set({ state: reason ? 'error' : 'disabled', message: reason ?? null, ...nothingNew })
      return null
    }
    const text = JSON.stringify(feed)
    if (text !== knownFeed) set({ state: 'idle', message: kind.reason || null, ...nothingNew })
    knownFeed = text
    return feed
  }

  const remainingMs = () => (lastCheckAt === null ? firstCheckAt : lastCheckAt + intervalMs) - Date.now()
  function schedule(retryMs?: number): void {
    if (firstCheckAt === Infinity || isDisposed || isTicking) return
    clearTimeout(timer)
    const next = checking || !knownFeed ? LOOK_AGAIN_MS : Math.min(LOOK_AGAIN_MS, Math.max(0, remainingMs()))
    timer = setTimeout(() => void tick(), retryMs ?? next)
    timer.unref()
  }
  async function tick(): Promise<void> {
    if (isDisposed || isTicking) return
    isTicking = true
    let retryMs: number | undefined
    try {
      if ((await currentFeed()) && remainingMs() <= 0) await check()
    } catch (error) {
      retryMs = fail(error)
    }
    isTicking = false
    schedule(retryMs)
  }
  /** Handles an error and returns the delay until the next attempt. */
  function fail(error: unknown): number {
    // The backend isn't ready, which is no error of the update check. But a check that had begun has failed if the backend ended.
    if (error instanceof BackendUnavailableError && status.state !== 'checking') return BACKEND_AWAY_MS
    set({ state: 'error', message: toErrorMessage(error) })
    return LOOK_AGAIN_MS
  }

  async function runCheck(): Promise<UpdateStatus> {
    let asked: UpdateFeed | null = null
    // The feed may have been changed during a slow request.
    const isOver = () => asked !== null && JSON.stringify(asked) !== knownFeed
    try {
      asked = await currentFeed()
      if (!asked || !checkManually) return status
      lastCheckAt = Date.now()
      set({ state: 'checking', message: null, lastCheckedAt: new Date(lastCheckAt).toISOString() })
      const found = await checkManually(asked)
      if (!isOver()) set({ ...found, message: kind.reason || null })
    } catch (error) {
      lastCheckAt = Date.now()
      if (!isOver()) fail(error)
    }
    return isOver() && !isDisposed ? runCheck() : status
  }
  function check(): Promise<UpdateStatus> {
    checking ??= runCheck().finally(() => {
      checking = null
      schedule()
    })
    return checking
  }

  return {
    start() {
      if (firstCheckAt !== Infinity) return
      firstCheckAt = Date.now() + FIRST_CHECK_MS
      void tick()
    },
    async refresh() {
      await currentFeed().catch(fail)
      schedule()
      return status
    },
    check,
    dispose() {
      isDisposed = true
      clearTimeout(timer)
    },
  }
}

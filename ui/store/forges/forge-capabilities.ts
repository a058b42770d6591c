/*
 * Looks up what the forge of a project's folder supports and caches the answer by folder path, so
 * projects with the same path share it. A failed lookup is repeated after growing waits, until one
 * succeeds or the limit is reached. Lookups for the same folder go through shared calls, whether a
 * component, a timer or a refresh asks. Resetting the app state stops the timers and empties the
 * records of failures and offline folders.
 */
import { isDefaultForgeRef } from '@shared/forge-refs.ts'
import type { ForgeCapabilities } from '@shared/pull-requests/forge-accounts.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { createSharedCalls } from '../app/shared-calls.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'
import { onAppStateReset } from '../app/state-reset.ts'

const MAX_RETRIES = 8
const FIRST_WAIT_MS = 2000
const LONGEST_WAIT_MS = 60_000

export interface ForgeCapabilitiesStore {
  loadForgeCapabilities: (projectId: string) => Promise<ForgeCapabilities | null>
  refreshForgeCapabilities: () => Promise<void>
}

const findPath = ({ data }: AppState, projectId: string) =>
  data.projects.find(({ id }) => id === projectId)?.path

/** Features of the project's forge. Undefined until known; null means that nothing is restricted. */
export function getProjectForgeCapabilities(
  state: AppState,
  projectId: string,
): ForgeCapabilities | null | undefined {
  const cwd = findPath(state, projectId)
  // A project that isn't in the state counts as unrestricted, not as unknown.
  return cwd ? state.pullRequests.forgeCapabilitiesByCwd[cwd] : null
}

export function createForgeCapabilitiesStore(state: AppState): ForgeCapabilitiesStore {
  const { forgeCapabilitiesByCwd: known, forgeRepoByProjectId } = state.pullRequests
  const calls = createSharedCalls<ForgeCapabilities | null>()
  // Failed lookups in a row for each folder. An entry also marks the cached value as provisional,
  // and a success deletes it.
  const failures = new Map<string, number>()
  const timers = new Map<string, ReturnType<typeof setTimeout>>()
  /** Folders whose forge was requested while there was no backend. They are requested again later. */
  const offline = new Set<string>()
  onAppStateReset(
    state,
    () => {
      timers.forEach(clearTimeout)
      calls.forget()
      for (const kept of [failures, timers, offline]) kept.clear()
    },
    { detached: true },
  )

  function retry(cwd: string): void {
    const count = (failures.get(cwd) ?? 0) + 1
    failures.set(cwd, count)
    const project = state.data.projects.find(({ path }) => path === cwd)
    const repo = project && forgeRepoByProjectId[project.id]
    // The default forge supports everything. For other forges, the value stays undefined. Only features that all forges have are
    // then offered.
    if (known[cwd] === undefined && repo && isDefaultForgeRef(repo)) known[cwd] = null
    // One timer per folder is enough. A failure while it is pending still raises the count, and so
    // lengthens the next wait.
    if (timers.has(cwd) || count > MAX_RETRIES) return
    // The waits are 2, 4, 8, 16 and 32 seconds. The sixth would be 64 and is cut to 60, as are the
    // seventh and eighth. The ninth failure sets no timer.
    const wait = Math.min(FIRST_WAIT_MS * 2 ** (count - 1), LONGEST_WAIT_MS)
    const again = () => {
      timers.delete(cwd)
      // Another lookup may have succeeded during the wait, in which case there is nothing to
      // repeat.
      if (failures.has(cwd)) void lookUp(cwd)
    }
    timers.set(cwd, setTimeout(again, wait))
  }
  async function ask(cwd: string): Promise<ForgeCapabilities | null> {
    const isCurrent = createStaleResultGuard(state)
    try {
      const capabilities = await invokeBackend('get_forge_capabilities', { cwd })
      if (!isCurrent()) return null
      known[cwd] = capabilities
      failures.delete(cwd)
    } catch (error) {
      // After a reset, the result is neither cached nor retried, as it belongs to the earlier
      // state.
      if (!isCurrent()) return null
      console.warn('[forge-capabilities] lookup failed', error)
      retry(cwd)
    }
    // The cache may still hold undefined after a failure. The caller gets null then, while the
    // cache keeps the difference.
    return known[cwd] ?? null
  }
  const lookUp = (cwd: string) => calls.share(cwd, () => ask(cwd))

  return {
    async loadForgeCapabilities(projectId) {
      const cwd = findPath(state, projectId)
      if (!cwd) return null
      if (!hasBackend()) {
        if (known[cwd] === undefined) {
          // A placeholder, so that nothing is restricted while offline. The folder is noted
          // because null would otherwise pass for a real answer later.
          known[cwd] = null
          offline.add(cwd)
        }
        return known[cwd] ?? null
      }
      // Both cases hold a value that no successful lookup has confirmed. This also gives a folder
      // another try after its automatic retries have run out.
      const isOld = offline.delete(cwd) || failures.has(cwd)
      return isOld || known[cwd] === undefined ? lookUp(cwd) : known[cwd]
    },
    async refreshForgeCapabilities() {
      if (!hasBackend()) return
      offline.clear()
      // Folders whose lookups have only failed may have no cached value, so their paths are taken
      // from the failures. The set prevents asking twice for a folder found in both.
      await Promise.all([...new Set([...Object.keys(known), ...failures.keys()])].map(lookUp))
    },
  }
}

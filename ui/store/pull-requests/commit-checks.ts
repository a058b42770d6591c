import type { CommitChecks } from '@shared/pull-requests/checks.ts'
import { markRaw, readonly, ref, type Ref, watch } from 'vue'
import { projectScopedKey } from '@/model/app/keys.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'
import type { PullRequestStoreContext } from './store-context.ts'

export interface CommitChecksOperations {
  getGitCommitChecks: (projectId: string, sha: string) => CommitChecks | null
  /** Increases when the forge accounts change. All loaded checks are then dropped. */
  commitChecksReader: Readonly<Ref<number>>
  /** Loads the results of automatic checks for a commit. Resolves with null if the request fails or is aborted. */
  refreshGitCommitChecks: (
    projectId: string,
    sha: string,
    options?: { forceRefresh?: boolean; signal?: AbortSignal },
  ) => Promise<CommitChecks | null>
}

/** How many commits' checks are loaded at the same time. Scrolling through a list of commits requests many. */
const AT_ONCE = 4

interface Request {
  /** How many callers still want the result. Without any, the request is dropped. */
  callers: number
  run: () => Promise<void>
  done: Promise<CommitChecks | null>
}

export function createCommitChecks({ state, getPath }: PullRequestStoreContext): CommitChecksOperations {
  const { commitChecksByKey } = state.pullRequests
  const requests = new Map<string, Request>()
  const waiting: Request[] = []
  let running = 0
  const reader = ref(0)

  function startNext(): void {
    while (running < AT_ONCE && waiting.length) {
      const { callers, run } = waiting.shift()!
      if (!callers) continue
      running++
      void run().finally(() => {
        running--
        startNext()
      })
    }
  }
  // When the accounts change, all checks are dropped, because another account may see others.
  watch(
    () => state.forgeAccounts.list?.map(({ login, source }) => `${source}:${login}`).join(),
    (_, before) => {
      if (before === undefined) return
      requests.clear()
      for (const key of Object.keys(commitChecksByKey)) delete commitChecksByKey[key]
      reader.value++
    },
  )

  function ask(projectId: string, sha: string, cwd: string, forceRefresh: boolean): Request {
    const key = projectScopedKey(projectId, sha)
    const isLatest = createStaleResultGuard(state)
    let resolve: (checks: CommitChecks | null) => void
    const done = new Promise<CommitChecks | null>(settle => (resolve = settle))
    const request: Request = {
      callers: 0,
      done,
      async run() {
        let checks: CommitChecks | null = null
        const isWanted = () => requests.get(key) === request && isLatest() && getPath(projectId) === cwd
        try {
          const reply = await invokeBackend('get_commit_checks', { cwd, sha, forceRefresh })
          if (isWanted()) {
            checks = reply
            if (reply) commitChecksByKey[key] = markRaw(reply)
            else delete commitChecksByKey[key]
          }
        } catch (error) {
          if (isWanted()) console.warn('[git] commit CI checks lookup failed', error)
        }
        if (requests.get(key) === request) requests.delete(key)
        resolve(checks)
      },
    }
    requests.set(key, request)
    waiting.push(request)
    return request
  }

  return {
    commitChecksReader: readonly(reader),
    getGitCommitChecks: (projectId, sha) => commitChecksByKey[projectScopedKey(projectId, sha)] ?? null,
    async refreshGitCommitChecks(projectId, sha, { forceRefresh = false, signal } = {}) {
      const cwd = getPath(projectId)
      if (!cwd || signal?.aborted) return null
      const key = projectScopedKey(projectId, sha)
      const request = requests.get(key) ?? ask(projectId, sha, cwd, forceRefresh)
      request.callers++
      startNext()
      const gone = new Promise<null>(resolve =>
        signal?.addEventListener(
          'abort',
          () => {
            if (!--request.callers && requests.get(key) === request) requests.delete(key)
            resolve(null)
          },
          { once: true },
        ),
      )
      return await Promise.race([request.done, gone])
    },
  }
}

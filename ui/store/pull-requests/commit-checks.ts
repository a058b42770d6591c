import type { CommitChecks } from '@shared/pull-requests/checks.ts'
import { effectScope, markRaw, shallowReactive, watch } from 'vue'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { onAppStateReset } from '../app/state-reset.ts'
import { state } from '../app/state.ts'

/** A list that is scrolled through must not keep the forge busy. */
const AT_ONCE = 4

interface Request {
  key: string
  cwd: string
  sha: string
  forceRefresh: boolean
  /** Who still waits. */
  waiting: Set<(checks: CommitChecks | null) => void>
}
const known = shallowReactive(new Map<string, CommitChecks>())
const requests = new Map<string, Request>()
const queue: Request[] = []
let running = 0

const keyOf = (projectId: string, sha: string) => `${projectId}:${sha}`
const isWanted = (request: Request) => requests.get(request.key) === request && request.waiting.size > 0

function settle(request: Request, checks: CommitChecks | null): void {
  if (requests.get(request.key) === request) requests.delete(request.key)
  for (const answer of request.waiting) answer(checks)
  request.waiting.clear()
}
async function run(request: Request): Promise<void> {
  const { cwd, forceRefresh, key, sha } = request
  running++
  try {
    const checks = await invokeBackend('get_commit_checks', { cwd, sha, forceRefresh })
    // Nobody may be left, or another account may be in use by now.
    if (isWanted(request)) {
      if (checks) known.set(key, markRaw(checks))
      else known.delete(key)
      settle(request, checks)
    }
  } catch (error) {
    console.warn('[git] commit CI checks lookup failed', error)
  } finally {
    running--
    settle(request, null)
    drain()
  }
}
function drain(): void {
  while (running < AT_ONCE && queue.length) {
    const next = queue.shift()!
    if (isWanted(next)) void run(next)
  }
}
function forgetAll(): void {
  known.clear()
  for (const request of requests.values()) settle(request, null)
}

let isFollowing = false
/** Another account may see other checks, or none. */
function followAccounts(): void {
  if (isFollowing) return
  isFollowing = true
  const identity = () =>
    (state.forgeAccounts.list ?? [])
      .map(one => `${one.forge}:${one.instance}:${one.login}:${one.source}`)
      .join()
  effectScope(true).run(() => watch(identity, (_, before) => before && forgetAll(), { flush: 'sync' }))
  onAppStateReset(state, forgetAll, { detached: true })
}

export function getGitCommitChecks(projectId: string, sha: string): CommitChecks | null {
  return known.get(keyOf(projectId, sha)) ?? null
}

/** Those who ask for one commit at the same time share an answer; who gives up waits no longer. */
export function refreshGitCommitChecks(
  projectId: string,
  sha: string,
  { forceRefresh = false, signal }: { forceRefresh?: boolean; signal?: AbortSignal } = {},
): Promise<CommitChecks | null> {
  const cwd = state.data.projects.find(({ id }) => id === projectId)?.path
  if (!cwd || !hasBackend() || signal?.aborted) return Promise.resolve(null)
  followAccounts()
  const key = keyOf(projectId, sha)
  let request = requests.get(key)
  if (!request) {
    request = { key, cwd, sha, forceRefresh, waiting: new Set() }
    requests.set(key, request)
    queue.push(request)
  }
  const { waiting } = request
  const answered = new Promise<CommitChecks | null>(resolve => {
    waiting.add(resolve)
    signal?.addEventListener(
      'abort',
      () => {
        waiting.delete(resolve)
        resolve(null)
        if (!waiting.size && requests.get(key) === request) requests.delete(key)
      },
      { once: true },
    )
  })
  drain()
  return answered
}

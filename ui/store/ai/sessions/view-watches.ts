/*
 * Runs two timers over the AI sessions held in the page. The first refetches a watched session
 * that is busy but has gone quiet. Its watchers are counted per key, and the timer runs only while
 * some key is watched. The second evicts sessions whose threads have left view, working from
 * departure times that the view interest subscription records. Both keep their bookkeeping in
 * closures and leave the actual loading and removal to the callbacks they get.
 */
import { getCurrentScope, onScopeDispose, watch } from 'vue'
import { threadIdOfSessionKey } from '@/model/ai/threads/session-keys.ts'
import type { AiAreaState } from '@/model/ai/state.ts'
import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import type { ViewInterestRegistry } from './view-interest.ts'

const STALENESS_CHECK_MS = 2000
const QUIET_MS = 10_000
const EVICTION_CHECK_MS = 1000
const EVICTION_GRACE_MS = 60_000
const RECENT_THREADS = 8

export interface StalenessWatch {
  touchAiSessionView: (sessionKey: string) => void
  /** Reloads the session's view whenever it is busy but has had no update for long. Call the returned function to stop. */
  watchAiSessionStaleness: (sessionKey: string) => () => void
}

export function createAiSessionStalenessWatch(deps: {
  isBusy: (sessionKey: string) => boolean
  refetch: (sessionKey: string) => Promise<unknown>
}): StalenessWatch {
  const watched = new Map<string, { watchers: number; aliveAtMs: number }>()
  let timer: ReturnType<typeof setInterval> | undefined

  function check(): void {
    if (getActivePlatformAdapter().backendHealth.getSnapshot().status !== 'ready') return
    const now = Date.now()
    for (const [key, entry] of watched) {
      // An idle session falls through and has its time renewed, so the quiet period counts from
      // about when it became busy. A busy one last touched at 0 is skipped at 8000 ms and
      // refetched at 10000 ms.
      if (deps.isBusy(key) && now - entry.aliveAtMs < QUIET_MS) continue
      const isStale = deps.isBusy(key)
      // Set before the refetch, so that a failed or slow one is repeated after another quiet
      // period and not at the next check.
      entry.aliveAtMs = now
      if (isStale)
        deps
          .refetch(key)
          .catch((error: unknown) => console.error('[ai-session] staleness refetch failed:', error))
    }
  }
  return {
    touchAiSessionView(key) {
      const entry = watched.get(key)
      if (entry) entry.aliveAtMs = Date.now()
    },
    watchAiSessionStaleness(key) {
      const entry = watched.get(key) ?? { watchers: 0, aliveAtMs: 0 }
      entry.watchers++
      entry.aliveAtMs = Date.now()
      watched.set(key, entry)
      timer ??= setInterval(check, STALENESS_CHECK_MS)
      // Makes a second call of the stop function do nothing. Otherwise it would take away the
      // count of another watcher.
      let isHeld = true
      return () => {
        if (!isHeld) return
        isHeld = false
        if (--entry.watchers === 0) watched.delete(key)
        if (watched.size) return
        clearInterval(timer)
        timer = undefined
      }
    },
  }
}

/** Removes the sessions of threads that haven't been visible for a while. They are loaded again when needed. */
export function createAiSessionEvictionWatch({
  sessions,
  interest,
  evict,
}: {
  sessions: AiAreaState['aiSessions']
  interest: ViewInterestRegistry
  evict: (sessionKey: string) => void
}): { stop: () => void } {
  const leftAtMs = new Map<string, number>()
  let recent: string[] = []
  let wanted = new Set<string>()

  const unsubscribe = interest.subscribe(threadIds => {
    const now = new Set(threadIds)
    for (const id of wanted) if (!now.has(id)) leftAtMs.set(id, Date.now())
    for (const id of now)
      if (!wanted.has(id)) {
        leftAtMs.delete(id)
        // The newest id is last. When a ninth thread is shown, the oldest falls out and becomes
        // evictable.
        recent = [...recent.filter(other => other !== id), id].slice(-RECENT_THREADS)
      }
    wanted = now
  })
  function check(): void {
    const now = Date.now()
    for (const id of leftAtMs.keys()) if (!sessions[`ai:${id}`]) leftAtMs.delete(id)
    for (const [key, session] of Object.entries(sessions)) {
      const id = threadIdOfSessionKey(key)
      // Sessions without a backend thread are never removed, as their turns exist nowhere else.
      if (id === null || !('revision' in session) || wanted.has(id) || recent.includes(id)) continue
      const left = leftAtMs.get(id)
      // A session that was never seen leaving gets its full grace period from this check on.
      if (left === undefined) leftAtMs.set(id, now)
      else if (
        now - left >= EVICTION_GRACE_MS &&
        session.status !== 'submitted' &&
        !session.optimisticSubmittedTurn
      ) {
        // While a prompt is being submitted the time is kept, so the session goes at the first
        // check after that ends.
        leftAtMs.delete(id)
        evict(key)
      }
    }
  }
  let timer: ReturnType<typeof setInterval> | undefined
  const unwatch = watch(
    () => Object.keys(sessions).length > 0,
    isAny => {
      clearInterval(timer)
      if (isAny) timer = setInterval(check, EVICTION_CHECK_MS)
      else leftAtMs.clear()
    },
    { immediate: true },
  )

  function stop(): void {
    unwatch()
    clearInterval(timer)
    unsubscribe()
  }
  if (getCurrentScope()) onScopeDispose(stop)
  return { stop }
}

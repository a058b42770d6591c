import { getCurrentScope, onScopeDispose, type Ref, shallowRef } from 'vue'
import { updateBackendInterest } from '@/platform/backend-bridge.ts'

const DEBOUNCE_MS = 200
type Listener = (keys: readonly string[]) => void

export interface ViewInterestRegistry {
  threadIds: () => string[]
  /** Calls the listener with the needed keys, now and after each change. */
  subscribe: (listener: Listener) => () => void
  acquire: (key: string) => () => void
  /** Publishes the keys immediately, even if nothing changed. */
  resync: () => void
  /** Call when the backend has received the current keys in another way. */
  markPublished: () => void
}

/**
 * Counts how many parts of the page need the updates of each thread or session. Publishes the needed keys shortly after a change.
 */
function createViewInterestRegistry(
  publish: (keys: string[], isResync: boolean) => unknown,
): ViewInterestRegistry {
  const counts = new Map<string, number>()
  const listeners = new Set<Listener>()
  let timer: ReturnType<typeof setTimeout> | undefined
  let published = ''
  const keys = () => [...counts.keys()].toSorted()

  function changed(): void {
    const now = keys()
    for (const listener of listeners) listener(now)
    timer ??= setTimeout(() => {
      timer = undefined
      const wanted = keys()
      if (wanted.join('\n') === published) return
      published = wanted.join('\n')
      publish(wanted, false)
    }, DEBOUNCE_MS)
  }
  return {
    threadIds: keys,
    subscribe(listener) {
      listeners.add(listener)
      listener(keys())
      return () => listeners.delete(listener)
    },
    acquire(key) {
      counts.set(key, (counts.get(key) ?? 0) + 1)
      changed()
      let isHeld = true
      return () => {
        if (!isHeld) return
        isHeld = false
        const left = counts.get(key)! - 1
        if (left > 0) counts.set(key, left)
        else counts.delete(key)
        changed()
      }
    },
    resync() {
      clearTimeout(timer)
      timer = undefined
      const wanted = keys()
      published = wanted.join('\n')
      publish(wanted, true)
    },
    markPublished: () => (published = keys().join('\n')),
  }
}

export const aiSessionViewInterest = createViewInterestRegistry((threadIds, isResync) =>
  updateBackendInterest('ai-session-view:changed', {
    threadIds,
    ...(!isResync && { resyncThreadIds: [] }),
  }),
)
const viewed = shallowRef<ReadonlySet<string>>(new Set())
aiSessionViewInterest.subscribe(threadIds => (viewed.value = new Set(threadIds)))
/** Ids of the threads for which this page receives updates. The stored data of other threads may be outdated. */
export const viewedThreadIds: Readonly<Ref<ReadonlySet<string>>> = viewed
const aiSessionEventInterest = createViewInterestRegistry(sessionIds =>
  updateBackendInterest('ai-session:event', { sessionIds }),
)

const observations = new Set<() => void>()

/** Resolves once the backend sends the session's events to this page. Events before that are lost. */
async function observeSessionEvents(backendSessionId: string): Promise<() => void> {
  let isOpen = true
  const release = aiSessionEventInterest.acquire(backendSessionId)
  const end = () => {
    isOpen = false
    observations.delete(end)
    release()
  }
  observations.add(end)
  try {
    await updateBackendInterest('ai-session:event', { sessionIds: aiSessionEventInterest.threadIds() }, true)
    if (!isOpen) throw new Error('AI event observation ended before acknowledgement.')
    aiSessionEventInterest.markPublished()
    return end
  } catch (error) {
    end()
    throw error
  }
}
export function endAllSessionEventObservations(): void {
  if (!observations.size) return
  for (const end of observations) end()
  aiSessionEventInterest.resync()
}

export interface SessionEventLeases {
  ensure: (key: string) => Promise<void>
  release: (key: string | null) => void
  clear: () => void
}

export function useSessionEventLeases(): SessionEventLeases {
  interface Lease {
    ready: Promise<void>
    end?: () => void
    isReleased: boolean
  }
  const leases = new Map<string, Lease>()
  function release(key: string | null): void {
    const lease = key === null ? undefined : leases.get(key)
    if (!lease) return
    lease.isReleased = true
    lease.end?.()
    leases.delete(key!)
  }
  const clear = () => [...leases.keys()].forEach(release)
  if (getCurrentScope()) onScopeDispose(clear)
  return {
    ensure(key) {
      const known = leases.get(key)
      if (known) return known.ready
      const lease: Lease = { ready: Promise.resolve(), isReleased: false }
      lease.ready = observeSessionEvents(key).then(
        end => {
          if (lease.isReleased) end()
          else lease.end = end
        },
        (error: unknown) => {
          if (leases.get(key) === lease) leases.delete(key)
          throw error
        },
      )
      leases.set(key, lease)
      return lease.ready
    },
    release,
    clear,
  }
}

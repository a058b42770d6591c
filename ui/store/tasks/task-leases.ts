import type { AppState } from '@/model/app/app-state.ts'
import { onAppStateReset } from '../app/state-reset.ts'

/** Data for a component: the tasks of a project, the history of a task, or an agent's proposals for sub-tasks. */
export type TaskLeaseKind = 'project' | 'timeline' | 'proposals'

/**
 * Counts the components that need certain task data. Events only arrive while at least one of them has subscribed (`live`). After
 * that, the data may be outdated, and is loaded again when needed.
 */
export interface TaskLeaseRegistry {
  acquire: (kind: TaskLeaseKind, key: string, live?: boolean) => () => void
  active: (kind: TaskLeaseKind) => string[]
  invalidate: (kind: TaskLeaseKind, keys: Iterable<string>) => void
  revision: (kind: TaskLeaseKind, key: string) => number
  isDirty: (kind: TaskLeaseKind, key: string) => boolean
  fresh: (kind: TaskLeaseKind, key: string) => void
  clear: () => void
}

function createTaskLeaseRegistry(): TaskLeaseRegistry {
  const leases = new Map<string, number>()
  const live = new Map<string, number>()
  const dirty = new Set<string>()
  const revisions = new Map<string, number>()
  const idOf = (kind: TaskLeaseKind, key: string) => `${kind}:${key}`
  function count(counts: Map<string, number>, id: string, change: 1 | -1): number {
    const next = (counts.get(id) ?? 0) + change
    if (next) counts.set(id, next)
    else counts.delete(id)
    return next
  }
  function invalidate(id: string): void {
    dirty.add(id)
    revisions.set(id, (revisions.get(id) ?? 0) + 1)
  }
  return {
    acquire(kind, key, isLive = false) {
      const id = idOf(kind, key)
      count(leases, id, 1)
      if (isLive) count(live, id, 1)
      let isReleased = false
      return () => {
        if (isReleased) return
        isReleased = true
        count(leases, id, -1)
        if (isLive && !count(live, id, -1)) invalidate(id)
      }
    },
    active: kind =>
      [...leases.keys()].filter(id => id.startsWith(`${kind}:`)).map(id => id.slice(kind.length + 1)),
    invalidate(kind, keys) {
      for (const key of keys) invalidate(idOf(kind, key))
    },
    revision: (kind, key) => revisions.get(idOf(kind, key)) ?? 0,
    isDirty: (kind, key) => dirty.has(idOf(kind, key)),
    fresh: (kind, key) => void dirty.delete(idOf(kind, key)),
    clear() {
      dirty.clear()
      revisions.clear()
    },
  }
}

const registries = new WeakMap<object, TaskLeaseRegistry>()
/** Returns the registry of the app state. Tests have several states. */
export function getTaskLeaseRegistry(state: AppState): TaskLeaseRegistry {
  let registry = registries.get(state)
  if (!registry) {
    registry = createTaskLeaseRegistry()
    registries.set(state, registry)
    onAppStateReset(state, registry.clear, { detached: true })
  }
  return registry
}

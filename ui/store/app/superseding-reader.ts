/** Result of a read. "superseded" means that the value was no longer needed. */
export type ReadOutcome<T> = { status: 'current'; value: T } | { status: 'superseded' }

/**
 * Only the `read` of the request that starts a flight is used. Requests that join it contribute
 * just their `publish` and `isActive`.
 */
export interface ReadRequest<T> {
  read: () => Promise<T>
  publish?: (value: T) => void
  isActive?: () => boolean
}
/**
 * A shared read, queued or running. Once `valid` is false, its result is no longer published and
 * its callers get "superseded".
 */
interface Flight {
  valid: boolean
  consumers: Set<() => boolean>
  publishers: Set<(value: never) => void>
  promise: Promise<ReadOutcome<never>>
}
/**
 * New callers join `flight`. `tail` is the end of the queue and outlives a dropped flight, so that
 * the next read can wait for it.
 */
interface Entry {
  flight?: Flight
  tail?: Promise<unknown>
}

export interface SupersedingReader {
  run: <T>(key: unknown, request: ReadRequest<T>) => Promise<ReadOutcome<T>>
  /** Drops the pending reads of this key. The next read begins after they have ended. */
  invalidate: (key: unknown) => void
  forget: (key: unknown) => void
  clear: () => void
}

/** Creates a reader that runs requests with the same key one after another. Callers at the same time share a request. */
export function createSupersedingReader(): SupersedingReader {
  const entries = new Map<string, Entry>()
  const always = () => true

  function start<T>(id: string, entry: Entry, request: ReadRequest<T>): Promise<ReadOutcome<T>> {
    const flight: Flight = {
      valid: true,
      consumers: new Set(),
      publishers: new Set(),
      promise: Promise.resolve({ status: 'superseded' }),
    }
    const isWanted = () => flight.valid && entries.get(id) === entry && entry.flight === flight
    const step = async (): Promise<ReadOutcome<T>> => {
      // Runs in a later microtask, when `run` has already added the first consumer. One active
      // consumer is enough for the read to go ahead.
      if (!isWanted() || ![...flight.consumers].some(isActive => isActive())) return { status: 'superseded' }
      const value = await request.read()
      if (!isWanted()) return { status: 'superseded' }
      // Checked again before each publisher, because an earlier one may have invalidated the key.
      for (const publish of flight.publishers) if (isWanted()) publish(value as never)
      return { status: 'current', value }
    }
    // `step` also handles a rejection, so a failed read doesn't block the next one in the queue.
    const promise = (entry.tail ?? Promise.resolve()).then(step, step)
    flight.promise = promise as Flight['promise']
    entry.flight = flight
    entry.tail = promise
    // A newer flight or tail may have taken over by now, so each is removed only if it is still
    // this one's.
    const settle = () => {
      if (entry.flight === flight) delete entry.flight
      if (entry.tail === promise) delete entry.tail
      if (entries.get(id) === entry && !entry.flight && !entry.tail) entries.delete(id)
    }
    promise.then(settle, settle)
    return promise
  }
  function detach(id: string): void {
    const entry = entries.get(id)
    if (!entry?.flight) return
    entry.flight.valid = false
    delete entry.flight
  }

  return {
    run<T>(key: unknown, request: ReadRequest<T>) {
      // Keys are compared by their JSON: equal arrays share an entry, but objects with another
      // order of properties don't.
      const id = JSON.stringify(key)
      const entry = entries.get(id) ?? {}
      entries.set(id, entry)
      const promise = entry.flight?.promise ?? start(id, entry, request)
      entry.flight!.consumers.add(request.isActive ?? always)
      if (request.publish) entry.flight!.publishers.add(request.publish)
      return promise as Promise<ReadOutcome<T>>
    },
    invalidate: key => detach(JSON.stringify(key)),
    forget(key) {
      const id = JSON.stringify(key)
      detach(id)
      // The tail goes with the entry, so the next read doesn't wait for one that is still running,
      // as it would after `invalidate`.
      entries.delete(id)
    },
    clear() {
      for (const id of entries.keys()) detach(id)
      entries.clear()
    },
  }
}

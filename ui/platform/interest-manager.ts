import {
  type InterestFilter,
  interestOf,
  keepNewestTargets,
  validateInterestFilter,
} from './interest-filters.ts'

export interface InterestServices {
  hasCapability: (name: string) => boolean
  waitForCapabilities: () => Promise<void>
  isReady: () => boolean
  waitForFirstHealth: () => Promise<void>
  send: (command: string, filter: InterestFilter) => Promise<unknown>
}
export interface InterestManager {
  update: (event: string, filter: InterestFilter, strict?: boolean) => Promise<void>
  /**
   * Requests an event. Throws if the filter is invalid. If it can't be sent now, it is sent with the next change, or by
   * `restore`.
   */
  subscribe: (event: string, filter?: InterestFilter) => void
  /** Call when a new backend process is ready. It gets all filters again. */
  restore: () => Promise<void>
}

interface Held {
  filter: InterestFilter
  version: number
  sentVersion: number
  sending: Promise<void>
}

/**
 * Tells the backend which events this page wants. Keeps the latest filter of each event, and sends one request at a time for it.
 */
export function createInterestManager(services: InterestServices): InterestManager {
  const held = new Map<string, Held>()
  const hold = (event: string, filter: InterestFilter) => {
    const entry: Held = { filter, version: 0, sentVersion: -1, sending: Promise.resolve() }
    held.set(event, entry)
    return entry
  }
  // Until a pane is visible, these events aren't needed for any thread, project or terminal.
  hold('ai-session:event', { sessionIds: [] })
  hold('tasks:changed', { projectIds: [] })
  hold('terminal:data', { paneIds: [], runtimeKeys: [] })

  async function send(event: string, entry: Held, strict: boolean): Promise<void> {
    const { command, capability } = interestOf(event)!
    if (!services.isReady()) {
      if (strict) throw new Error('Backend is not ready for data interest.')
      return
    }
    const { version, filter } = entry
    if (entry.sentVersion === version || (capability && !services.hasCapability(capability))) return
    await services.send(command, filter)
    entry.sentVersion = version
  }

  async function update(event: string, filter: InterestFilter, strict = false): Promise<void> {
    const row = interestOf(event)
    if (!row) return
    const newest = keepNewestTargets(filter)
    validateInterestFilter(event, newest)
    const entry = held.get(event) ?? hold(event, newest)
    entry.filter = newest
    entry.version++
    if (strict) await services.waitForFirstHealth()
    if (!services.isReady()) {
      if (strict) throw new Error('Backend is not ready for data interest.')
      return
    }
    if (strict) await services.waitForCapabilities()
    if (row.capability && !services.hasCapability(row.capability)) return
    const sent = entry.sending.catch(() => {}).then(() => send(event, entry, strict))
    entry.sending = sent
    await sent
  }
  return {
    update,
    subscribe(event, filter) {
      const unasked = event === 'ai-session-view:changed' && !held.has(event) ? { threadIds: [] } : null
      const wanted = filter ?? unasked
      if (!wanted) return
      if (interestOf(event)) validateInterestFilter(event, keepNewestTargets(wanted))
      update(event, wanted).catch(error => console.error('[backend] interest update failed:', error))
    },
    restore: async () => {
      await Promise.all([...held].map(([event, { filter }]) => update(event, filter)))
    },
  }
}

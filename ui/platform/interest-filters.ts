/** Ids of the threads, projects or terminals for which the page wants an event. The one that was shown last is at the end. */
export type InterestFilter = Record<string, string[]>

interface InterestRow {
  required: readonly string[]
  optional?: readonly string[]
  command: string
  capability?: string
}
/** Events that would be too many if the backend sent them all. It only sends those that belong to the requested ids. */
const INTERESTS = {
  'ai-session-view:changed': {
    required: ['threadIds'],
    optional: ['resyncThreadIds'],
    command: 'set_ai_session_interest',
  },
  'ai-session:event': {
    required: ['sessionIds'],
    command: 'set_ai_event_interest',
    capability: 'ai-event-interest-v1',
  },
  'tasks:changed': {
    required: ['projectIds'],
    command: 'set_task_project_interest',
    capability: 'task-summaries-v1',
  },
  'terminal:data': {
    required: ['paneIds', 'runtimeKeys'],
    command: 'set_terminal_interest',
    capability: 'terminal-interest-v1',
  },
} as const satisfies Record<string, InterestRow>

export type InterestEvent = keyof typeof INTERESTS
export const MAX_TARGETS = 200

export function interestOf(event: string): InterestRow | null {
  return Object.hasOwn(INTERESTS, event) ? INTERESTS[event as InterestEvent] : null
}

/** Keeps only the last ids of each list. The backend rejects longer lists, and then even visible panes would get no events. */
export function keepNewestTargets(filter: InterestFilter): InterestFilter {
  return Object.fromEntries(Object.entries(filter).map(([key, ids]) => [key, ids.slice(-MAX_TARGETS)]))
}

export function validateInterestFilter(event: string, filter: unknown): asserts filter is InterestFilter {
  const row = interestOf(event)
  const invalid = () => new Error(`Invalid interest filter for ${event}`)
  if (!row || typeof filter !== 'object' || filter === null || Array.isArray(filter)) throw invalid()
  const keys = Object.keys(filter)
  const known = [...row.required, ...(row.optional ?? [])]
  if (!row.required.every(key => keys.includes(key)) || !keys.every(key => known.includes(key)))
    throw invalid()
  const lists = Object.entries(filter as Record<string, unknown>)
  for (const [key, list] of lists) {
    const sound =
      Array.isArray(list) &&
      list.length <= MAX_TARGETS &&
      list.every(id => typeof id === 'string' && id !== '')
    if (!sound) throw new Error(`Invalid ${key} interest list for ${event}`)
  }
  const total = lists.reduce((sum, [, list]) => sum + (list as string[]).length, 0)
  if (event === 'terminal:data' && total > MAX_TARGETS)
    throw new Error('Terminal interest holds more than 200 targets')
}

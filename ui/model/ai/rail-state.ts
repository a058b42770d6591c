import { isPlainRecord } from '@shared/value-coercers.ts'

/** What the assistant's column shows. */
export interface AiRailState {
  view: 'list' | 'new' | 'thread'
  /** The thread that was shown last, also while the list or a new one is. */
  threadId: string | null
}

export const defaultAiRailState = (): AiRailState => ({ view: 'new', threadId: null })

export function normalizeAiRailState(raw: unknown): AiRailState {
  const { threadId: id, view } = isPlainRecord(raw) ? raw : {}
  const threadId = typeof id === 'string' && id.trim() ? id : null
  return { threadId, view: view === 'list' || (view === 'thread' && threadId) ? view : 'new' }
}

import { isPlainRecord } from '@shared/value-coercers.ts'

export interface AiRailState {
  view: 'list' | 'new' | 'thread'
  /** The last opened thread. It is kept while the list or a new thread is shown. */
  threadId: string | null
}

export const defaultAiRailState = (): AiRailState => ({ view: 'new', threadId: null })

export function normalizeAiRailState(raw: unknown): AiRailState {
  const { threadId: id, view } = isPlainRecord(raw) ? raw : {}
  const threadId = typeof id === 'string' && id.trim() ? id : null
  return { threadId, view: view === 'list' || (view === 'thread' && threadId) ? view : 'new' }
}

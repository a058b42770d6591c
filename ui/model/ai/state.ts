type Open = Record<string, unknown>

/** AI threads, by runtime key. */
export interface AiAreaState {
  aiSessions: Record<string, Open>
  aiSessionHistory: Open[]
  aiThreadSummaries: Record<string, Open>
  aiRail: { view: 'list' | 'new' | 'thread'; threadId: string | null }
}

export function defaultAiAreaState(): AiAreaState {
  return {
    aiSessions: {},
    aiSessionHistory: [],
    aiThreadSummaries: {},
    aiRail: { view: 'new', threadId: null },
  }
}

import type { InjectionKey } from 'vue'

/**
 * The subagents that can send messages to each other, with their titles. Provided to transcripts that are shown outside their
 * thread's view.
 */
export const sessionMessagePeersKey: InjectionKey<
  () => readonly { sessionId: string; title: string | null }[]
> = Symbol('ai-session-message-peers')

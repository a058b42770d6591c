import type { InjectionKey } from 'vue'

/** Provides the possible senders and receivers of subagent messages, for transcripts outside their thread's view. */
export const sessionMessagePeersKey: InjectionKey<
  () => readonly { sessionId: string; title: string | null }[]
> = Symbol('ai-session-message-peers')

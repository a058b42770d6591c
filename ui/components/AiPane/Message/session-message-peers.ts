import type { InjectionKey } from 'vue'

/** The subagents that may stand at the other end of a message, where a transcript isn't the thread's own. */
export const sessionMessagePeersKey: InjectionKey<
  () => readonly { sessionId: string; title: string | null }[]
> = Symbol('ai-session-message-peers')

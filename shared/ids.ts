/** An id that is unique within what it is used in: a prefix and eight random letters or digits. */
export function createLayoutNodeId(prefix: string): string {
  return `${prefix}-${Math.random().toString(36).slice(2, 10)}`
}

/** Also for pages that come without encryption, where the platform makes no ids. */
export function createPrefixedId(prefix: string): string {
  const unique = globalThis.crypto?.randomUUID?.()
  return unique ? `${prefix}-${unique}` : createLayoutNodeId(`${prefix}-${Date.now().toString(36)}`)
}
/** For a new thread of an agent, and for a further terminal at the same place. */
export function createThreadId(): string {
  return globalThis.crypto?.randomUUID?.() ?? createPrefixedId('thread')
}

/** So begins the id of a thread in which a person talks about a plan for commits; its agent may change that plan. */
export const SPLIT_CHAT_PREFIX = 'split-chat-'

/** A prefix with eight random characters, unique within a layout. */
export function createLayoutNodeId(prefix: string): string {
  return `${prefix}-${Math.random().toString(36).slice(2, 10)}`
}

/** Creates an id even without `crypto.randomUUID`, which browsers provide only on encrypted pages. */
export function createPrefixedId(prefix: string): string {
  const unique = globalThis.crypto?.randomUUID?.()
  return unique ? `${prefix}-${unique}` : createLayoutNodeId(`${prefix}-${Date.now().toString(36)}`)
}
/** Creates an id for a new agent thread, or for another terminal at the same place. */
export function createThreadId(): string {
  return globalThis.crypto?.randomUUID?.() ?? createPrefixedId('thread')
}

/** Id prefix of threads in which the person discusses a commit plan. Their agents may change the plan. */
export const SPLIT_CHAT_PREFIX = 'split-chat-'

const THREAD = 'ai:'

export const aiThreadSessionKey = (threadId: string): string => THREAD + threadId
export const threadIdOfSessionKey = (key: string): string | null =>
  key.startsWith(THREAD) ? key.slice(THREAD.length) : null
/** Key of a temporary session that only loads an agent's options. */
export const probeSessionKey = (agentId: string): string => `probe-${agentId}`

/** Key of the inbox item for a thread's requests and finished turns. */
export const aiInboxKey = aiThreadSessionKey
/** Key of the inbox item for a notification that an agent sends itself. */
export const notifyKey = (threadId: string): string => `notify:${threadId}`
export const threadIdOfInboxKey = (key: string): string | null =>
  /^(?:ai|notify):(.+)$/.exec(key)?.[1] ?? null
export const extensionSourceKey = (
  installationId: string,
  projectId: string | null,
  sourceId: string,
): string => `ext:${installationId}:${projectId ?? 'global'}:${sourceId}`

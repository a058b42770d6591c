const THREAD = 'ai:'

export const aiThreadSessionKey = (threadId: string): string => THREAD + threadId
export const threadIdOfSessionKey = (key: string): string | null =>
  key.startsWith(THREAD) ? key.slice(THREAD.length) : null
/** A session that lives only until an agent has told what it offers. */
export const probeSessionKey = (agentId: string): string => `probe-${agentId}`

/** The inbox's item for what a thread asks or has finished. */
export const aiInboxKey = aiThreadSessionKey
/** The inbox's item for what an agent itself wants to tell. */
export const notifyKey = (threadId: string): string => `notify:${threadId}`
/** The thread that an item of the inbox is about. */
export const threadIdOfInboxKey = (key: string): string | null =>
  /^(?:ai|notify):(.+)$/.exec(key)?.[1] ?? null
export const extensionSourceKey = (
  installationId: string,
  projectId: string | null,
  sourceId: string,
): string => `ext:${installationId}:${projectId ?? 'global'}:${sourceId}`

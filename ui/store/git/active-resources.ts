type Refresh = () => unknown

const active = new Set<{ refresh: Refresh }>()

/** What a view shows right now, so that it can be read anew from elsewhere; gives the end of it. */
export function registerActiveGitResource(refresh: Refresh): () => void {
  const entry = { refresh }
  active.add(entry)
  return () => void active.delete(entry)
}
/** Reads all git views on the screen anew. Never rejects. */
export async function refreshActiveGitResources(): Promise<void> {
  await Promise.allSettled([...active].map(async ({ refresh }) => refresh()))
}

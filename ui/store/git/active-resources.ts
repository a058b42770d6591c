type Refresh = () => unknown

const active = new Set<{ refresh: Refresh }>()

export function registerActiveGitResource(refresh: Refresh): () => void {
  const entry = { refresh }
  active.add(entry)
  return () => void active.delete(entry)
}
/** Reloads the git data that is visible in panes. Never rejects. */
export async function refreshActiveGitResources(): Promise<void> {
  await Promise.allSettled([...active].map(async ({ refresh }) => refresh()))
}

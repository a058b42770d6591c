type Refresh = () => unknown

const active = new Set<{ refresh: Refresh; changesOf?: string }>()

/** Registers data that a visible pane shows. `changesOf` is the folder whose changed files the pane lists, if any. */
export function registerActiveGitResource(refresh: Refresh, changesOf?: string): () => void {
  const entry = { refresh, changesOf }
  active.add(entry)
  return () => void active.delete(entry)
}
/** Whether the person sees the changed files of a folder right now. The stored list is then the one that they see. */
export const areChangesShown = (cwd: string): boolean =>
  [...active].some(({ changesOf }) => changesOf === cwd)
/** Reloads the git data that is visible in panes. Never rejects. */
export async function refreshActiveGitResources(): Promise<void> {
  await Promise.allSettled([...active].map(async ({ refresh }) => refresh()))
}

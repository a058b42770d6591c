const MINUTE = 60_000

/** Formats the time since a moment, like "5m", "3h" or "2d". */
export function formatIdleDuration(atMs: number, nowMs: number): string {
  const minutes = Math.max(0, Math.floor((nowMs - atMs) / MINUTE))
  if (minutes >= 1440) return `${Math.floor(minutes / 1440)}d`
  return minutes >= 60 ? `${Math.floor(minutes / 60)}h` : `${minutes}m`
}
/** Formats the time since a moment, like "5m ago". */
export const formatIdleSince = (atMs: number, nowMs: number): string =>
  nowMs - atMs < MINUTE ? 'just now' : `${formatIdleDuration(atMs, nowMs)} ago`
export const formatIdleAge = (atMs: number, nowMs: number): string =>
  `idle ${formatIdleDuration(atMs, nowMs)}`

const MANAGED = /^.*[/\\](?:git-worktrees[/\\]roots|cargo-targets|task-targets)[/\\]/s
/** Strips the folder in which the application keeps worktrees and build output. */
export const stripManagedWorktreeRoot = (path: string): string => path.replace(MANAGED, '')
export const pathBaseName = (path: string): string => path.split(/[/\\]/).at(-1) || path

export const percentOf = (value: number, total: number): number =>
  total > 0 ? Math.min(100, Math.max(0, (value / total) * 100)) : 0

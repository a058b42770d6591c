import { isPathInside } from '@shared/paths.ts'

/** The worktree that contains a folder; the innermost one if worktrees are nested. */
export function findWorktreeOfPath<T extends { path: string }>(
  worktrees: readonly T[] | undefined,
  folder: string,
): T | null {
  const around = worktrees?.filter(({ path }) => isPathInside(folder, path)) ?? []
  return around.toSorted((a, b) => b.path.length - a.path.length)[0] ?? null
}

import { isAbsolutePath, withoutTrailingSeparators } from '@shared/paths.ts'
// Resolves paths in agents' answers. They may be relative to the working folder, absolute, or begin with `~`.

/** Returns the absolute path; null for a relative path if the working folder isn't known. */
export function resolveAgainstCwd(path: string, cwd: string | null | undefined): string | null {
  if (!path) return null
  if (isAbsolutePath(path)) return path
  return cwd ? `${withoutTrailingSeparators(cwd)}/${path.replace(/^\.\/+/, '')}` : null
}

/** Whether the path exists in the folder; null until it was looked up. */
export type PathExists = (folder: string, path: string) => boolean | null

export function findContainingRoot(
  path: string,
  roots: readonly string[],
  exists: PathExists,
): string | null {
  return roots.find(root => exists(root, path) === true) ?? null
}
/** Resolves a path in the first root that is known to contain it, else in the first root. */
export function resolvePathInRoots(
  path: string,
  roots: readonly string[],
  exists: PathExists,
): string | null {
  if (isAbsolutePath(path)) return path
  return resolveAgainstCwd(path, findContainingRoot(path, roots, exists) ?? roots[0])
}

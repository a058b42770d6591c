import type { WorktreeCopyPatterns } from '@shared/settings/app-settings.ts'

const MAX_PATTERNS = 200

/** Cleans up the patterns that a person wrote: drops comments, duplicates and paths that leave the project. */
export function readCopyPatterns(lines: unknown): string[] {
  const texts = Array.isArray(lines) ? lines.filter(line => typeof line === 'string') : []
  const patterns = texts
    .map(line => line.trim())
    .filter(line => line && !line.startsWith('#') && !line.split(/[/\\]/).includes('..'))
  return [...new Set(patterns)].slice(0, MAX_PATTERNS)
}
export function normalizeCopyPatterns(
  value: Partial<WorktreeCopyPatterns> | null | undefined,
): WorktreeCopyPatterns {
  const overrides = Object.entries(value?.projectOverrides ?? {})
    .map(([id, lines]) => [id, readCopyPatterns(lines)] as const)
    .filter(([, patterns]) => patterns.length)
  return {
    allProjects: readCopyPatterns(value?.allProjects),
    projectOverrides: Object.fromEntries(overrides),
  }
}
/** Returns the patterns that apply to a project: those for all projects, then its own, which may exclude files again with "!". */
export function effectiveCopyPatterns(
  value: Partial<WorktreeCopyPatterns> | null | undefined,
  projectId: string | null | undefined,
): string[] {
  const { allProjects, projectOverrides } = normalizeCopyPatterns(value)
  return [...new Set([...allProjects, ...(projectId ? (projectOverrides[projectId] ?? []) : [])])]
}

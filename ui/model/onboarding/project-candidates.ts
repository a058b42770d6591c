import { pluralizeCount } from '@shared/count-text.ts'
import type { OnboardingCandidate, ProjectCandidateTooling } from '@shared/contract/workspace.ts'
import { withoutTrailingSeparators } from '@shared/paths.ts'

const YEAR_MS = 365 * 24 * 60 * 60 * 1000

/** Whether a folder is worth suggesting: it isn't added yet, and its last commit is less than a year old or of unknown age. */
export function isFreshCandidate(
  { alreadyAdded, lastCommitAtMs }: OnboardingCandidate,
  now: number,
): boolean {
  return !alreadyAdded && (lastCommitAtMs === undefined || now - lastCommitAtMs <= YEAR_MS)
}

const KINDS: Readonly<Record<string, string>> = { cargo: 'Cargo', make: 'Makefile' }
/** Summarizes the build tools of a folder, like "Cargo · 4 scripts". */
export function formatCandidateTooling(tooling: readonly ProjectCandidateTooling[]): string {
  return tooling
    .map(({ kind, count }) => {
      const noun = kind === 'make' ? 'target' : 'script'
      return `${KINDS[kind] ?? kind} · ${pluralizeCount(count, noun)}`
    })
    .join(', ')
}

export function isPathInFolder(path: string, folder: string): boolean {
  const root = withoutTrailingSeparators(folder)
  return path === root || (path.startsWith(root) && /[/\\]/.test(path[root.length]!))
}

/** Describes a folder that the person chose instead of one found by a scan. */
export function candidateOf(path: string, name = path.split(/[/\\]/).at(-1) || path): OnboardingCandidate {
  return { path, name, alreadyAdded: false, tooling: [], logo: null }
}

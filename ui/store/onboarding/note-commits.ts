/*
 * Wraps the two commit functions so that a commit that reports success also marks the `commit`
 * step, while the caller still gets the same boolean, or the same rejection.
 */
import type { AppState } from '@/model/app/app-state.ts'
import type { GitCommits } from '../git/commits.ts'
import type { ChecklistSlice } from './checklist-slice.ts'

type Commits = Pick<GitCommits, 'commitGitChanges' | 'commitGitChangesByCwd'>

/** Replaces the functions for committing by versions that also complete a step of the checklist. */
export function createCommitNotes(
  inner: Commits & Pick<ChecklistSlice, 'markChecklistStep'>,
  { onboarding }: AppState,
): Commits {
  function note(isDone: boolean): boolean {
    // A step that is already in the list isn't marked again by later commits.
    if (isDone && !onboarding.checklistDone.includes('commit')) inner.markChecklistStep('commit')
    return isDone
  }
  return {
    commitGitChanges: async (...request) => note(await inner.commitGitChanges(...request)),
    commitGitChangesByCwd: async (...request) => note(await inner.commitGitChangesByCwd(...request)),
  }
}

import type { AppState } from '@/model/app/app-state.ts'
import type { Velmora } from '../store-slices.ts'

/** The first commit is a step of getting started, wherever it is made. */
export function createCommitNotes(inner: Velmora, { onboarding }: AppState): Partial<Velmora> {
  function note(isDone: boolean): boolean {
    if (isDone && !onboarding.checklistDone.includes('commit')) inner.markChecklistStep('commit')
    return isDone
  }
  return {
    commitGitChanges: async (...request) => note(await inner.commitGitChanges(...request)),
    commitGitChangesByCwd: async (...request) => note(await inner.commitGitChangesByCwd(...request)),
  }
}

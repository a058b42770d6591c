import { pluralizeCount } from '@shared/count-text.ts'

export interface LocalWork {
  branch: string | null
  /** Commits that the pull request doesn't have. */
  localAhead: number
  /** Whether there are uncommitted changes. */
  dirty: boolean
}
/**
 * Describes commits and changes on this computer that weren't pushed, so that a merge of the pull request leaves them out. Empty if
 * there are none.
 */
export function describeLeftOut(places: readonly LocalWork[]): string {
  return places
    .flatMap(({ branch, dirty, localAhead }) => {
      const work = [localAhead && pluralizeCount(localAhead, 'commit'), dirty && 'uncommitted changes']
      const what = work.filter(Boolean).join(' and ')
      const remedy = dirty ? 'Commit and push' : 'Push'
      return what
        ? `Only this computer has ${what} of ${branch ?? 'its checkout'}, which the merge leaves out. ${remedy} first to take that along.`
        : []
    })
    .join(' ')
}

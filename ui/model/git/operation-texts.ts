import type { GitOperation } from '@shared/contract/git.ts'

const SEQUENCES: readonly GitOperation['kind'][] = ['rebase', 'cherryPick', 'revert']

/** Whether a commit with a message of one's own is all that it waits for. */
export const isEndedByCommit = ({ kind, total }: GitOperation): boolean =>
  kind === 'merge' || (['revert', 'cherryPick'].includes(kind) && (total ?? 1) <= 1)

/** What is in progress, in words. */
export function describeGitOperation({ kind, onto, headName, step, total }: GitOperation): string {
  const steps = step && total ? ` (${step}/${total})` : ''
  if (kind === 'merge') return onto ? `Merging ${onto}` : 'Merging'
  if (kind === 'rebase')
    return `Rebasing${headName ? ` ${headName}` : ''}${onto ? ` onto ${onto}` : ''}${steps}`
  return kind === 'bisect' ? 'Bisecting' : `${kind === 'revert' ? 'Reverting' : 'Cherry-picking'}${steps}`
}
export interface ConflictSideNames {
  name: string
  subtitle: string
  /** In place of the subtitle when this side has no such file. */
  deleted: string
  keep: string
  /** What a button takes that chooses it. */
  taken: string
}
const sideOfBranch = (which: 'current' | 'incoming', name: string): ConflictSideNames => ({
  name,
  subtitle: name,
  deleted: `Deleted on ${which} branch`,
  keep: `Keep ${which} file`,
  taken: which === 'current' ? 'Ours' : 'Theirs',
})
/** What both sides of a conflict are to the person. In a rebase git calls their own work "theirs". */
export function describeConflictSides(
  operation: GitOperation | null | undefined,
): Record<'ours' | 'theirs', ConflictSideNames> {
  if (operation?.kind === 'revert') {
    const without = operation.subject ? `without “${operation.subject}”` : 'without the commit'
    const theirs = { name: 'Reverted', subtitle: without, deleted: `Deleted ${without}`, taken: 'Reverted' }
    return {
      ours: sideOfBranch('current', 'Current branch'),
      theirs: { ...theirs, keep: 'Keep reverted file' },
    }
  }
  if (operation?.kind !== 'rebase')
    return {
      ours: sideOfBranch('current', 'Current branch'),
      theirs: sideOfBranch('incoming', 'Incoming branch'),
    }
  const onto = operation.onto ?? 'the other branch'
  const own = operation.headName ? `Your commit on ${operation.headName}` : 'Your commit'
  return {
    ours: {
      name: onto,
      subtitle: `Rebasing onto ${onto}`,
      deleted: `Deleted on ${onto}`,
      keep: `Keep file of ${onto}`,
      taken: onto,
    },
    theirs: {
      name: 'Your',
      subtitle: own,
      deleted: 'Deleted in your commit',
      keep: 'Keep your file',
      taken: 'Yours',
    },
  }
}
/** Whether it goes commit by commit, so that one can be left out. */
export const isGitSequenceOperation = ({ kind }: GitOperation): boolean => SEQUENCES.includes(kind)

import type { GitOperation } from '@shared/contract/git.ts'

const SEQUENCES: readonly GitOperation['kind'][] = ['rebase', 'cherryPick', 'revert', 'am']

/** Whether committing the resolved files ends the operation. */
export const isEndedByCommit = ({ kind, total }: GitOperation): boolean =>
  kind === 'merge' || (['revert', 'cherryPick'].includes(kind) && (total ?? 1) <= 1)

export function describeGitOperation({ kind, onto, headName, step, total }: GitOperation): string {
  const steps = step && total ? ` (${step}/${total})` : ''
  if (kind === 'merge') return onto ? `Merging ${onto}` : 'Merging'
  if (kind === 'rebase')
    return `Rebasing${headName ? ` ${headName}` : ''}${onto ? ` onto ${onto}` : ''}${steps}`
  if (kind === 'am') return `Applying patches${steps}`
  return kind === 'bisect' ? 'Bisecting' : `${kind === 'revert' ? 'Reverting' : 'Cherry-picking'}${steps}`
}
export interface ConflictSideNames {
  name: string
  subtitle: string
  /** Replaces the subtitle when the file was deleted on this side. */
  deleted: string
  keep: string
  /** The side's name in the label of the button that chooses it. */
  taken: string
}
const sideOfBranch = (which: 'current' | 'incoming', name: string): ConflictSideNames => ({
  name,
  subtitle: name,
  deleted: `Deleted on ${which} branch`,
  keep: `Keep ${which} file`,
  taken: which === 'current' ? 'Ours' : 'Theirs',
})
/** Names for both sides of a conflict. During a rebase, git calls the person's own commits "theirs". */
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
/** Whether the operation applies several commits in turn, so that one can be skipped. */
export const isGitSequenceOperation = ({ kind }: GitOperation): boolean => SEQUENCES.includes(kind)

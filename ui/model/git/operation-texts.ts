import type { GitOperation } from '@shared/contract/git.ts'

const SEQUENCES: readonly GitOperation['kind'][] = ['rebase', 'cherryPick', 'revert']

/** What is in progress, in words. */
export function describeGitOperation({ kind, onto, headName, step, total }: GitOperation): string {
  const steps = step && total ? ` (${step}/${total})` : ''
  if (kind === 'merge') return onto ? `Merging ${onto}` : 'Merging'
  if (kind === 'rebase')
    return `Rebasing${headName ? ` ${headName}` : ''}${onto ? ` onto ${onto}` : ''}${steps}`
  return kind === 'bisect' ? 'Bisecting' : `${kind === 'revert' ? 'Reverting' : 'Cherry-picking'}${steps}`
}
/** Whether it goes commit by commit, so that one can be left out. */
export const isGitSequenceOperation = ({ kind }: GitOperation): boolean => SEQUENCES.includes(kind)

/** What the window puts before the words of its host; it says nothing to a person. */
const HOST_PREFIX = /^Error invoking remote method (['"])[^'"]*\1: *(?:\w*Error: *)*/

/** The words of any thrown thing. */
export function toErrorMessage(error: unknown): string {
  if (error instanceof AggregateError && error.errors.length === 1) return toErrorMessage(error.errors[0])
  const message = error instanceof Error ? error.message : String(error)
  return message.replace(HOST_PREFIX, '') || message
}

/** A failure as it was told, without the mark by which the page knows its kind. */
export const wholeFailure = (error: string): string =>
  error.replace(/^(?:agent-(?:auth-required|unavailable):[^:]*|stepRunning|disk-space-hard):/, '')

/** Models' services answer in JSON, some with another answer in its message. */
const sayPlainly = (text: string): string =>
  text.replace(/(\{[^]*\})(\.?)/, (whole, json: string, stop: string) => {
    try {
      const { error, message = error } = JSON.parse(json) as { error?: unknown; message?: unknown }
      const told = typeof message === 'string' ? message : (message as { message?: unknown } | null)?.message
      if (typeof told !== 'string' || !told.trim()) return whole
      const said = sayPlainly(told.trim())
      return said.endsWith('.') ? said : said + stop
    } catch {
      return whole
    }
  })
/** What a failure says to a person. */
export const plainFailure = (error: string): string => sayPlainly(wholeFailure(error))

/**
 * Why something failed, for code that acts on it: it crosses every border beside the message. The message is for people alone and may
 * be improved at any time, so nothing is read out of it.
 */
export type FailureReason =
  | 'folderGone'
  | 'noProgram'
  /** No editor could open a file; the person can choose another in the settings. */
  | 'noEditor'
  /** By the person, or by somebody in their name. */
  | 'stopped'
  | 'tooMuchOutput'
  | 'tooOld'
  /** The process that was asked has ended. Git goes on without it, so that all may be done. */
  | 'unanswered'
  | 'wouldLose'
  /** The person has to do something in a terminal first, such as sign in. */
  | 'needsTerminal'
  /** Uncommitted changes, or new files, would be overwritten. With "many" the message doesn't name all of them. */
  | 'changedFiles'
  | 'manyChangedFiles'
  | 'newFiles'
  | 'manyNewFiles'
  /** Git has stopped at conflicts and goes on once they are settled. */
  | 'conflicts'
  /** Conflicts of before are still to be settled. */
  | 'unresolved'
  /** An amend would take back all of the last commit. */
  | 'nothingLeft'
  /** The remote has commits that change files on which an agent works: the person is asked first. */
  | 'newsWaits'
  | 'pullFirst'
  /** The remote still has commits that were changed or undone here; with "below" others have built on them. */
  | 'takenBack'
  | 'takenBackBelow'
  /** The remote has dropped commits that are still here. */
  | 'dropped'
  /** A rebase would lose what was settled by hand in a merge. */
  | 'settledMerge'
  /** The branch is checked out in another folder. */
  | 'checkedOut'
  /** The merge of a worktree was refused, and nothing has changed. */
  | 'wouldConflict'
  /** A task's work began on another branch than the project's folder has checked out. */
  | 'otherBranch'
  /** Changes are to be committed, or an operation finished, before a worktree is merged: in the worktree itself, */
  | 'unfinished'
  /** or in the folder that has the target branch checked out. */
  | 'unfinishedAtTarget'
  /** Git failed in the folder that has the target branch checked out. */
  | 'failedAtTarget'

/** An error, or what is left of it where an error itself can't go. */
export interface Failure {
  message: string
  reason?: FailureReason
}
export class KnownError extends Error implements Failure {
  constructor(
    message: string,
    readonly reason?: FailureReason,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}
export const reasonOf = (error: unknown): FailureReason | undefined =>
  (error as Partial<Failure> | null | undefined)?.reason
export const toFailure = (error: unknown): Failure => ({
  message: toErrorMessage(error),
  reason: reasonOf(error),
})

/** Said both when git's process ends and when the whole backend does. */
export const UNANSWERED = "Orvo's backend ended before it answered. Git may have done it all the same."

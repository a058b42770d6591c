/** Electron's prefix for errors of the host, which means nothing to a person. */
const HOST_PREFIX = /^Error invoking remote method (['"])[^'"]*\1: *(?:\w*Error: *)*/

export function toErrorMessage(error: unknown): string {
  // Node.js reports a failed connection as one error for each address of the host, without a message for them together.
  if (error instanceof AggregateError && (!error.message || error.errors.length === 1))
    return toErrorMessage(error.errors[0])
  const message = error instanceof Error ? error.message : String(error)
  return message.replace(HOST_PREFIX, '') || message
}

/** Removes the prefix by which the page recognizes the kind of error. */
export const wholeFailure = (error: string): string =>
  error.replace(
    /^(?:agent-(?:auth-required|limit-reached|unavailable):[^:]*|agent-not-started|stepRunning|disk-space-hard):/,
    '',
  )

/** Services of AI models return errors as JSON, sometimes nested in the message of another. */
const simplifyError = (text: string): string =>
  text.replace(/(\{[^]*\})(\.?)/, (whole, json: string, stop: string) => {
    try {
      const { error, message = error } = JSON.parse(json) as { error?: unknown; message?: unknown }
      const told = typeof message === 'string' ? message : (message as { message?: unknown } | null)?.message
      if (typeof told !== 'string' || !told.trim()) return whole
      const said = simplifyError(told.trim())
      return said.endsWith('.') ? said : said + stop
    } catch {
      return whole
    }
  })
/** The error as text for a person. */
export const plainFailure = (error: string): string => simplifyError(wholeFailure(error))

/**
 * Why something failed, for code that reacts to it. It is passed on next to the message, which is only for people and may change
 * at any time, so code must never read it.
 */
export type FailureReason =
  | 'folderGone'
  | 'noProgram'
  /** No editor could open a file. The person can choose another in the settings. */
  | 'noEditor'
  /** Stopped by the person, or on their behalf. */
  | 'stopped'
  | 'tooMuchOutput'
  | 'tooOld'
  /** The repository came from elsewhere, and the person hasn't trusted it yet. */
  | 'untrusted'
  /** No answer came, so the git command or the request to a forge may have been carried out all the same. */
  | 'unanswered'
  | 'wouldLose'
  /** The person first has to do something in a terminal, such as sign in. */
  | 'needsTerminal'
  /** A forge no longer accepts the token of the person's account. */
  | 'tokenRefused'
  /** Uncommitted changes or new files would be overwritten. With "many" the message doesn't list all of them. */
  | 'changedFiles'
  | 'manyChangedFiles'
  | 'newFiles'
  | 'manyNewFiles'
  /** A hook refused a commit or merge, perhaps for its message. */
  | 'commitRefused'
  /** The key for signing commits may be locked, and could ask for its passphrase only in a terminal. */
  | 'signingFailed'
  /** Git has no name and email address for the person's commits. */
  | 'nameless'
  /** Git stopped at conflicts, and continues once they are resolved. */
  | 'conflicts'
  /** There are unresolved conflicts from before. */
  | 'unresolved'
  /** Amending would leave the last commit without changes. */
  | 'nothingLeft'
  /** The remote has new commits, and an agent works on the same files. The person is asked before a pull. */
  | 'newsWaits'
  | 'pullFirst'
  /** The person has no right to push to this repository, but there are other remotes, and one may be their fork. */
  | 'noPushRight'
  /** There are several remotes, and the person has to choose the one that gets new branches. */
  | 'whichRemote'
  /** The person's git settings allow no merge, and both sides have new commits. */
  | 'onlyForward'
  /** The remote still has commits that were changed or undone here. With "Below", others have added commits on top. */
  | 'takenBack'
  | 'takenBackBelow'
  /** Commits that are still here were removed from the remote. */
  | 'dropped'
  /** A rebase would lose manual changes in a merge. */
  | 'settledMerge'
  /** The clone has only its latest commits (`--depth`), and earlier ones may be needed. */
  | 'cutOff'
  /** The branch is checked out in another folder. */
  | 'checkedOut'
  /** The merge of a worktree was refused, and nothing has changed. */
  | 'wouldConflict'
  /** A task's work belongs to another branch than the one checked out in the project's folder. */
  | 'otherBranch'
  /** Before the merge, the worktree has uncommitted changes to commit or an operation to finish. */
  | 'unfinished'
  /** The folder in which the target branch is checked out has uncommitted changes or an unfinished operation. */
  | 'unfinishedAtTarget'
  /** Git failed in the folder in which the target branch is checked out. */
  | 'failedAtTarget'
  /** The file of an agent was changed since it was read. */
  | 'agentFileChanged'
  | 'wrongAgentHandle'

/** An error as plain data, for places where no `Error` can be passed. */
export interface Failure {
  message: string
  reason?: FailureReason
  /** All that a program printed when it refused something. `message` may be only the end of it. */
  transcript?: string
}
export class KnownError extends Error implements Failure {
  readonly transcript?: string
  constructor(
    message: string,
    readonly reason?: FailureReason,
    { transcript, ...options }: ErrorOptions & Pick<Failure, 'transcript'> = {},
  ) {
    super(message, options)
    if (transcript) this.transcript = transcript
  }
}
export const reasonOf = (error: unknown): FailureReason | undefined =>
  (error as Partial<Failure> | null | undefined)?.reason
const transcriptOf = (error: unknown) => (error as Partial<Failure> | null | undefined)?.transcript
export function toFailure(error: unknown): Failure {
  const transcript = transcriptOf(error)
  return { message: toErrorMessage(error), reason: reasonOf(error), ...(transcript && { transcript }) }
}

/** An error as one process sends it to another. */
export interface FailedReply extends Omit<Failure, 'message'> {
  error: string
}
export function toFailedReply(error: unknown, told = toErrorMessage(error)): FailedReply {
  const { message: _, ...failure } = toFailure(error)
  return { error: told, ...failure }
}
export const toKnownError = ({ message, reason, transcript }: Failure): KnownError =>
  new KnownError(message, reason, { transcript })
export const fromFailedReply = ({ error, ...failure }: FailedReply): KnownError =>
  toKnownError({ message: error, ...failure })

/** The error of a git command if git's process, or the whole backend, ended before it answered. */
export const UNANSWERED = "Orvo's backend ended before it answered. Git may have done it all the same."
/** The error of a git command in a repository that the person hasn't trusted yet. */
export const UNTRUSTED =
  "Git isn't used here before you trust this repository. The explorer asks you for that, under “Git”."

const NOT_STARTED = 'agent-not-started:'
/** Returns the error of a prompt for which no agent was started, because the person refused to trust the files. */
export const toNotStartedError = (message: string): string => NOT_STARTED + message
/** Whether a prompt failed only for lack of the person's trust. They are asked again if it is sent again. */
export const lacksTrust = (error: string | null | undefined): boolean =>
  error === UNTRUSTED || !!error?.startsWith(NOT_STARTED)

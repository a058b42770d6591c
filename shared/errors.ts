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

/** Git goes on when the backend ends: what was begun may be done, though nobody could say so. */
export const UNANSWERED = "Orvo's backend ended before it answered. Git may have done it all the same."

/** The beginning of what is said of a folder that isn't there any more. */
export const FOLDER_GONE = 'The folder is gone:'

/** What git answers for what a person, or somebody in their name, has stopped. */
export const GIT_STOPPED = 'It was stopped.'

/** What a remote has waits until the person was asked, as somebody works on the files that it changes. */
export const NEWS_WAITS = 'The remote has new commits. They wait, as an agent works on these files.'

/** An amend that takes back all of the commit: who wants that undoes it. */
export const NOTHING_LEFT =
  'Nothing would be left of the last commit: what is staged takes back all that it did.'

/** The end of an error that the setting puts right. */
export const CHOOSE_EDITOR = 'Choose one in the terminal settings, under "File links open with".'

/** The beginning of an error that is put right there, and not where the work is. */
export const PROJECT_FOLDER_HAS = 'The project folder has'
/** The beginning of an error that is put right by merging from the worktree itself. */
export const BEGAN_ON = 'This work began on'
/** The beginning of an error that is put right by merging the other way round. */
export const WOULD_CONFLICT = 'The merge would conflict in'

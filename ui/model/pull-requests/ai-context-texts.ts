/*
 * Turns pull request data into plain text for an agent: a summary, diff excerpts, review threads
 * and the prompts that go with them. Most builders collect their paragraphs in `blocks`, where an
 * empty string stands for a part that doesn't apply. Texts that can grow long are cut to a limit,
 * and the cut is stated in the text, so that the agent knows what it lacks.
 */
import { pluralizeCount } from '@shared/count-text.ts'
import { type DiffLine, diffTextLines } from '@shared/line-diff.ts'
import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { PullRequestDetail } from '@shared/pull-requests/records.ts'
import type { ReviewThread } from '@shared/pull-requests/reviews.ts'
import { ELISION_THRESHOLD } from '@/model/workspace/tabs/text-elision.ts'
import type { DiffFile } from '../git/diff-types.ts'
import { formatThreadLocation } from './review/thread-texts.ts'

// Texts that describe a pull request to an AI agent.

const CHANGED_FILES_LIST_LIMIT = 40
/**
 * Counted in characters, including line breaks but not the file's header.
 */
const FILE_DIFF_LIMIT = 1400
/** Lines of context around a change. */
const CONTEXT = 3
const SIGNS = { added: '+', removed: '-', context: ' ' }
const LETTERS: Partial<Record<DiffFile['kind'], string>> = {
  added: 'A',
  deleted: 'D',
  renamed: 'R',
  copied: 'C',
}
/**
 * Empty parts are dropped before joining, so an optional paragraph leaves no extra blank lines
 * behind.
 */
const blocks = (...parts: string[]) => parts.filter(Boolean).join('\n\n')

/**
 * Kinds without an entry in LETTERS, such as 'modified', are shown as M.
 */
const fileStatusLetter = ({ kind }: Pick<DiffFile, 'kind'>) => LETTERS[kind] ?? 'M'
const lineCounts = ({ additions, deletions }: DiffFile) => `(+${additions} −${deletions})`
function changedFileLine(file: DiffFile): string {
  const from = file.previousPath ? ` (from ${file.previousPath})` : ''
  return `  ${fileStatusLetter(file)} ${file.path}${from} ${lineCounts(file)}`
}
/**
 * `omitted` counts files that exist but are not in `files`. `total` is the pull request's own
 * count and matters only if both are empty: it separates a diff that failed to load from a pull
 * request without changes.
 */
function formatChangedFileList(files: readonly DiffFile[], omitted: number, total: number): string {
  const count = files.length + omitted
  if (!count)
    return total
      ? 'Changed files: not available — the diff for this pull request could not be loaded.'
      : 'Changed files: none reported.'
  const listed = files.slice(0, CHANGED_FILES_LIST_LIMIT)
  // Covers files beyond the list limit and omitted ones alike: 45 files and 5 omitted ones give 40
  // listed and 10 more.
  const rest = count - listed.length
  return [
    `Changed files (${count}):`,
    ...listed.map(changedFileLine),
    ...(rest ? [`  … ${pluralizeCount(rest, 'more file')} not listed here.`] : []),
  ].join('\n')
}

export function buildPullRequestSummaryText(
  repoFullName: string,
  detail: PullRequestDetail,
  files: readonly DiffFile[],
  omittedFileCount: number,
): string {
  const { summary, changedFiles, additions, deletions, commits } = detail
  // Being merged takes precedence over the plain state.
  const state = summary.merged ? 'merged' : summary.state
  return blocks(
    [
      `Pull request ${repoFullName}#${summary.number} — ${summary.title}`,
      `State: ${state}${summary.draft ? ' (draft)' : ''}`,
      `Author: ${summary.authorLogin ?? 'unknown'}`,
      `Base: ${detail.baseRef} ← ${detail.headRef}`,
      `Size: ${pluralizeCount(changedFiles, 'file')}, +${additions} −${deletions}, ${pluralizeCount(commits, 'commit')}`,
      `URL: ${summary.htmlUrl}`,
    ].join('\n'),
    `Description:\n${detail.body.trim() || '(no description)'}`,
    formatChangedFileList(files, omittedFileCount, changedFiles),
  )
}

/** The changed lines of a file with some context, up to a limit. Without texts, there is only the header. */
export function formatFileDiffExcerpt(
  file: DiffFile,
  texts: { oldText?: string | null; newText?: string | null } | null,
): string {
  const header = `${fileStatusLetter(file)} ${file.path} ${lineCounts(file)}`
  // Without texts the list is empty, which leads to the same note as a diff without changed lines.
  // A missing new text counts as an empty one.
  const lines = texts ? diffTextLines(texts.oldText ?? null, texts.newText ?? '') : []
  const isChanged = ({ kind }: DiffLine) => kind !== 'context'
  if (!lines.some(isChanged))
    return `${header}\n(no textual diff available — binary, too large, or unchanged)`
  const written = [header]
  let size = 0
  // Index that would directly follow the last written line. A larger index means that lines were
  // skipped in between.
  let next = 0
  for (const [index, { kind, newNumber, oldNumber, text }] of lines.entries()) {
    // Only lines near a change are included: the start of a long file says nothing about a change at its end.
    if (!lines.slice(Math.max(0, index - CONTEXT), index + CONTEXT + 1).some(isChanged)) continue
    // After a gap, the first line is always context, because it comes three lines before the next
    // change. So it has a number on both sides. An excerpt that starts at the very first line gets
    // no such marker.
    const place = index > next ? `@@ -${oldNumber} +${newNumber} @@\n` : ''
    next = index + 1
    const line = place + SIGNS[kind] + text
    size += line.length + 1
    // Checked before the line is written, so an excerpt never ends in the middle of a line.
    // `index` counts all lines of the diff passed so far, including skipped context, and not just
    // those written.
    if (size > FILE_DIFF_LIMIT) {
      written.push(`… diff truncated after ${index} of ${lines.length} lines.`)
      break
    }
    written.push(line)
  }
  return written.join('\n')
}
/**
 * Names as many paths as fit into `budget` characters. The count and the advice to read the files
 * are returned even if no path fits.
 */
function formatOmittedFilesNote(paths: readonly string[], budget: number): string {
  const isOne = paths.length === 1
  const it = isOne ? 'it' : 'them'
  const lead = `${paths.length} more changed ${isOne ? 'file was' : 'files were'} not included in this snapshot`
  const tail = ` Read ${it} from the working tree before concluding anything about ${it}.`
  // Reserves room for everything but the paths: the lead, the colon with its space, the remainder
  // and the tail. The remainder is measured with the full number of paths, which has at least as
  // many digits as the final one, so the result can't outgrow the reserve.
  let used = lead.length + 2 + `, and ${paths.length} more.`.length + tail.length
  const taken: string[] = []
  for (const path of paths) {
    // Each path after the first also needs two characters for its comma and space.
    used += path.length + (taken.length ? 2 : 0)
    // Stops at the first path that doesn't fit, even if a later one is shorter. The named paths
    // are thus the beginning of the list.
    if (used > budget) break
    taken.push(path)
  }
  if (!taken.length) return `${lead}.${tail}`
  const rest = paths.length - taken.length
  return `${lead}: ${taken.join(', ')}${rest ? `, and ${rest} more` : ''}.${tail}`
}
export function joinDiffSections(sections: readonly string[], omittedPaths: readonly string[]): string {
  const joined = blocks(...sections)
  if (!omittedPaths.length) return joined
  // The 2 is the blank line that `blocks` puts between the sections and the note. Only the note
  // adapts to the threshold; the sections are kept whole.
  const budget = ELISION_THRESHOLD - joined.length - (sections.length ? 2 : 0)
  return blocks(joined, formatOmittedFilesNote(omittedPaths, budget))
}

export function formatReviewThreadText(thread: ReviewThread): string {
  const note = thread.outdated ? ' (outdated — the diff moved under this comment)' : ''
  return [
    `Review thread on ${formatThreadLocation(thread)}${note}`,
    ...thread.comments.flatMap(({ authorLogin, body }) => ['', `${authorLogin ?? 'unknown'}:`, body.trim()]),
  ].join('\n')
}
/**
 * A thread that is both resolved and outdated is not open, and buildAddressThreadsPrompt doesn't
 * report it as left out either.
 */
export const isOpenThread = ({ isResolved, outdated }: ReviewThread): boolean => !isResolved && !outdated

export const buildPullRequestReviewPrompt = (
  repoFullName: string,
  number: number,
  isCheckedOut: boolean,
): string =>
  blocks(
    `Review pull request ${repoFullName}#${number}.`,
    isCheckedOut
      ? 'The pull request is checked out in this working directory, so read the actual files — the attached diff is a starting point, not the whole picture.'
      : 'The pull request is not checked out, so the attached context is all you can see. Say so when something you would need to check is outside it.',
    'Look for correctness bugs, missed edge cases, and anything that contradicts the surrounding code. Point at specific files and lines. Skip style nits the project does not enforce, and say plainly when you find nothing wrong rather than inventing something.',
  )
/**
 * Returns a prompt to work through the open threads. `left` lists threads that are too long for the prompt. The agent reads these
 * by a tool.
 */
export function buildAddressThreadsPrompt(
  { number, pullId, repoFullName }: { repoFullName: string; number: number; pullId: PullRequestId },
  threads: readonly ReviewThread[],
  left: readonly ReviewThread[],
): string {
  // `left` must contain open threads only, because its length is subtracted from this count to get
  // the number of attached ones.
  const open = threads.filter(isOpenThread).length
  const outdated = threads.filter(thread => thread.outdated && !thread.isResolved).length
  // Written as JSON so that the agent can use it as the tool's arguments. The ids become strings,
  // as in "thread_ids":["2"].
  const call = JSON.stringify({ pull_request: pullId, thread_ids: left.map(({ id }) => String(id)) })
  return blocks(
    `Work through the ${pluralizeCount(open, 'review thread')} on pull request ${repoFullName}#${number}.`,
    `${left.length ? `${open - left.length} of them are` : 'They are'} attached above. This working directory is the pull request's own worktree, so make the changes here.`,
    left.length
      ? `The others are too long for that. Read them with the tool get_pull_request_comments ${call}:\n${left.map(thread => `- ${formatThreadLocation(thread)}`).join('\n')}`
      : '',
    outdated
      ? `${pluralizeCount(outdated, 'outdated thread was', 'outdated threads were')} left out: the diff moved under them, so their line anchors no longer point anywhere.`
      : '',
    'Take one thread at a time. When you disagree with a comment, say why instead of changing the code. Do not commit or push — leave the changes in the working tree for review.',
  )
}

/*
 * Writes the sentences about what follows a task's completion: beforehand from a preview,
 * afterwards from a result. The predicates on the preview tell whether there is anything to ask
 * about, and `describeCompletionPreview` words the question's content. Results are first told
 * apart by outcome, then by whether files were committed, and last by action. Names of branches
 * are put in backticks for Markdown, which the plain variant strips again.
 */
import type {
  PostCompletionAction,
  PostCompletionResult,
  TaskCompletionPreview,
} from '@shared/contract/task-records.ts'
import { pluralizeCount } from '@shared/count-text.ts'

/**
 * Only a real name gets backticks; null, undefined or an empty text gives the fallback as it is.
 */
const code = (text: string | null | undefined, fallback: string) => (text ? `\`${text}\`` : fallback)

/** `verb` is used on buttons, `failure` after "couldn't". */
const afterCompletionActionWording: Partial<Record<PostCompletionAction, { verb: string; failure: string }>> =
  {
    createBranch: { verb: 'create branch', failure: 'create a branch' },
    migrateToProject: { verb: 'migrate to project folder', failure: 'migrate to the project folder' },
    openPullRequest: { verb: 'open a pull request', failure: 'open a pull request' },
    commitToBranch: { verb: 'commit to a branch', failure: "commit the agent's files" },
  }
/**
 * Null for an action that has no wording in the table.
 */
export function afterCompletionVerb(action: PostCompletionAction): string | null {
  return afterCompletionActionWording[action]?.verb ?? null
}
/** Whether the completion would leave unmerged work in the task's worktree. Also true if git can't tell. */
export function completionLeavesWork({
  action,
  commits,
  files,
  refusal,
  skipped,
}: TaskCompletionPreview): boolean {
  // With any other action the result is false, however many commits there are. A refusal counts
  // only if the action wasn't skipped: 0 files and 0 commits with a refusal still give true.
  return action === 'nothing' && (files + commits > 0 || (!!refusal && !skipped))
}
export function completionPreviewHasEffect({ action, skipped }: TaskCompletionPreview): boolean {
  return action !== 'nothing' && !skipped
}
/**
 * The two conditions exclude each other, since one requires the action `nothing` and the other
 * forbids it.
 */
export const isCompletionAsked = (preview: TaskCompletionPreview): boolean =>
  completionLeavesWork(preview) || completionPreviewHasEffect(preview)

const formatTargetBranch = (branch: string | null | undefined) => code(branch, "the project folder's branch")

export function describeCompletionPreview(preview: TaskCompletionPreview): string {
  const { action, push } = preview
  const branch = code(preview.branch, 'the task branch')
  const target = formatTargetBranch(preview.targetBranch)
  // If git couldn't tell what there is, it isn't known to be nothing.
  const count = (known: number, noun: string) =>
    known || !preview.refusal ? pluralizeCount(known, noun) : `its ${noun}s`
  // With a refusal, a count of 0 becomes "its files", while a count above 0 is still shown as a
  // number.
  const files = count(preview.files, 'file')
  const commits = count(preview.commits, 'commit')
  // Used only where files are committed in the project folder, because that is what can change its
  // branch.
  const checkout =
    preview.branchCheckout === 'stayOnNewBranch'
      ? 'the project folder stays on it'
      : `the project folder goes back to ${target}`
  if (action === 'commitToBranch')
    return `Commit ${files} to ${branch} and ${push ? 'push it' : 'keep it local'}; ${checkout}`
  if (action === 'createBranch') {
    // Has its own fallback: "the task branch" would sound as if the branch existed already.
    const name = preview.branch ? `branch ${branch}` : 'a branch'
    return `Create ${name} from the worktree (${commits}), ${push ? 'push it' : 'keep it local'}`
  }
  if (action === 'migrateToProject')
    return preview.migrateMode === 'uncommittedChanges'
      ? `Apply ${files} to ${target} as uncommitted changes`
      : `Merge ${commits} into ${target}`
  if (action === 'openPullRequest') {
    const kind = preview.pullRequestDraft ? 'a draft pull request' : 'a pull request'
    // Not `target`: without a target branch, a pull request goes against the repository's default
    // branch, not the one checked out in the project folder.
    const base = code(preview.targetBranch, "the repository's default branch")
    // In the project folder the files must be committed first, so they are counted and the
    // checkout is mentioned. Otherwise existing commits are pushed.
    return preview.envKind === 'projectFolder'
      ? `Commit ${files} to ${branch}, push it and open ${kind} against ${base}; ${checkout}`
      : `Push ${branch} (${commits}) and open ${kind} against ${base}`
  }
  // Reached only when no action above applied. The first text ends in a colon, so it has to be
  // followed by something.
  if (completionLeavesWork(preview))
    return preview.files + preview.commits > 0
      ? `Its work isn't merged into ${target} yet:`
      : "It isn't known if its work is merged."
  return 'Move it to Done'
}

function describePullRequestOutcome(result: PostCompletionResult): string {
  const { pullRequest, pullRequestOutcome, message } = result
  const branch = code(result.branch, 'the branch')
  // Stays empty if the result names no pull request; the sentences below then say "a pull
  // request".
  const name = pullRequest && `pull request ${pullRequest.repoFullName}#${pullRequest.number}`
  const note = message ? ` (${message})` : ''
  if (pullRequestOutcome === 'alreadyOpen')
    return `pushed ${branch} to ${name ?? 'a pull request'}, already open${note}`
  const draft = pullRequestOutcome === 'openedDraft' ? 'draft ' : ''
  // Gives "opened draft pull request" plus the name, or "opened a draft pull request" without one.
  // The article is needed only in the second case.
  return `opened ${name ? draft + name : `a ${draft}pull request`} from ${branch}${note}`
}
const describeCommittedFiles = ({ committedFiles = 0, branch }: PostCompletionResult) =>
  `committed ${pluralizeCount(committedFiles, 'file')} to ${code(branch, 'a branch')}`
/**
 * The message is added only after a merge; the text for uncommitted changes leaves it out.
 */
function describeMigration({ migrateMode, targetBranch, message }: PostCompletionResult): string {
  const target = formatTargetBranch(targetBranch)
  return migrateMode === 'uncommittedChanges'
    ? `applied to ${target} in the project folder as uncommitted changes; the worktree is kept`
    : [`merged into ${target} in the project folder`, message].filter(Boolean).join('; ')
}

/** Describes what was done after a task's completion. Begins in lower case, because it may follow a name. */
function describePostCompletionResult(result: PostCompletionResult): string {
  // Tests for undefined rather than for 0, so a result with 0 committed files still counts as a
  // commit.
  const { action, outcome, message = '', branch, committedFiles, pushed } = result
  const committed = committedFiles !== undefined && describeCommittedFiles(result)
  if (outcome === 'skipped') return `skipped the After completion action: ${message}`
  // A failure can come after part of the work. If a branch is known, the text says what was
  // achieved first, such as "committed 3 files to `fix` but couldn't finish", so that nobody looks
  // for the work elsewhere.
  if (outcome === 'failed') {
    const failure = afterCompletionActionWording[action]?.failure ?? 'finish the After completion action'
    if (!branch) return `couldn't ${failure}: ${message}`
    return `${committed || `made branch \`${branch}\``} but couldn't finish: ${message}`
  }
  if (committed) {
    // Has to come before the checkout text, because for a pull request the second half tells of
    // the push and the request.
    if (action === 'openPullRequest') return `${committed}, then ${describePullRequestOutcome(result)}`
    const checkout =
      result.branchCheckout === 'stayOnNewBranch'
        ? 'the project folder stays on it'
        : `the project folder is back on ${formatTargetBranch(result.targetBranch)}`
    return `${committed}${pushed ? ' and pushed it' : ''}; ${checkout}`
  }
  if (action === 'createBranch' && branch)
    return `created branch \`${branch}\`${pushed ? ' and pushed it' : ''}`
  if (action === 'migrateToProject') return describeMigration(result)
  if (action === 'openPullRequest') return describePullRequestOutcome(result)
  // Also covers `createBranch` when the result has no branch name.
  return 'ran the After completion action'
}
/** Like `describePostCompletionResult`, but without backticks, for places that don't render Markdown. */
export const describeResultPlainly = (result: PostCompletionResult): string =>
  describePostCompletionResult(result).replaceAll('`', '')

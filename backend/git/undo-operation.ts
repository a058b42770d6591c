import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { unstage } from './changes.ts'
import { currentBranch } from './current-branch.ts'
import { giveBack, restoreChanged } from './give-back.ts'
import { isHeldByOperation, readOperation, requireNothingBegun } from './operation.ts'
import { requireNothingOverwritten } from './overwrites.ts'
import { listIfLost, listMerged, recordChanges } from './write-stashes.ts'
import { findCommit, type Repository } from './repository.ts'
import { GitError, reword, tellMore } from './git-error.ts'
import { type GitOptions, runGit, WAS_WRITING } from './run-git.ts'
import { popStash } from './stashes.ts'
import { readGitStatus } from './worktrees/worktree-changes.ts'

/**
 * Options for git commands that may want to edit a commit message. They use `true` as the editor, which accepts the message as it
 * is.
 */
export const OPTIONS = { env: { GIT_EDITOR: 'true', GIT_SEQUENCE_EDITOR: 'true' }, timeoutMs: 30 * 60_000 }

export async function readState(repository: Repository) {
  const { entries } = await readGitStatus(repository, 'normal')
  const conflicted = entries.filter(({ conflictStatus }) => conflictStatus).map(({ path }) => path)
  return { conflicted, operation: await readOperation(repository.gitDir, conflicted) }
}

/**
 * Fails if changes that `rebase.autoStash` had set aside conflict with the new commits. Git reports such a rebase as a success, and
 * leaves conflict markers in the person's files.
 */
export function requireChangesBack({ conflicted, operation }: Awaited<ReturnType<typeof readState>>): void {
  if (!operation && conflicted.length)
    throw new GitError(
      'The new commits are here, but your uncommitted changes conflict with them. Resolve the conflicts. Your changes are also in the latest stash.',
    )
}

export const COMMANDS = {
  merge: 'merge',
  rebase: 'rebase',
  cherryPick: 'cherry-pick',
  revert: 'revert',
  bisect: 'bisect',
  am: 'am',
}

/** Lists changed files that have nothing to do with the unfinished operation. */
async function listOthers(repository: Repository): Promise<string[]> {
  const known = await listMerged(repository.root)
  const { entries } = await readGitStatus(repository, 'normal')
  return entries.flatMap(({ conflictStatus, path, stagedKind, unstagedKind }) => {
    const isOther = stagedKind ? known !== null : unstagedKind !== 'untracked'
    return isOther && !conflictStatus && !known?.has(path) ? path : []
  })
}
const wouldLose = (path: string) =>
  new GitError(
    `${path} was changed since, and that would be lost. Copy what you need of it elsewhere, discard the change, then try again.`,
    'wouldLose',
  )
/** Explains git's refusal to reset files. Git refuses before it changes any. */
export function explainRefusedUndo(error: GitError): never {
  const [, ...paths] =
    /Entry '(.+)' not uptodate|Untracked working tree file '(.+)' would be|Updating '(.+)' would lose/.exec(
      error.output,
    ) ?? []
  const changed = paths.find(Boolean)
  throw changed ? wouldLose(changed) : error
}
export async function spareOthers(repository: Repository, step?: 'rebase --skip'): Promise<void> {
  const others = await listOthers(repository)
  // `rebase --skip` would reset all changed files, so it is refused. Other commands reset only staged ones, so unrelated files
  // are unstaged first.
  if (others[0] !== undefined && step) throw wouldLose(others[0])
  if (others.length) await unstage(repository, { place: null, only: others })
}
/** Resets files to `target`. If that fails midway, git would take what it has written for newer changes at the next try. */
async function resetFiles(repository: Repository, target: string, args: readonly string[]): Promise<void> {
  await runGit(repository.root, args, OPTIONS).catch(async (error: GitError) => {
    if (WAS_WRITING.test(error.output)) await restoreChanged(repository, target, null).catch(() => {})
    throw error
  })
}
/** Tells if the steps of a rebase are still open in the editor of a terminal. Nothing has begun then. */
export async function hasOpenSteps({ gitDir, root }: Repository): Promise<boolean> {
  const [done, onto] = await Promise.all(
    ['done', 'onto'].map(name => readFile(join(gitDir, 'rebase-merge', name), 'utf8').catch(() => null)),
  )
  if (onto === null || done !== null) return false
  // Before the first step, git leaves the branch and checks out the commit that the rebase goes on from.
  return (await currentBranch(root)) !== null || (await findCommit(root, 'HEAD')) !== onto!.trim()
}
/**
 * Aborts a rebase step by step, because `git rebase --abort` would also reset files that have nothing to do with it. Returns the files
 * whose changes autostash had set aside, if they are still in the latest stash.
 */
async function undoRebase(repository: Repository): Promise<string[]> {
  const { gitDir, root } = repository
  const read = async (name: string) => {
    for (const folder of ['rebase-merge', 'rebase-apply']) {
      const text = await readFile(join(gitDir, folder, name), 'utf8').catch(() => '')
      if (text) return text.trim()
    }
    return ''
  }
  const [start = '', place = '', stash] = await Promise.all(['orig-head', 'head-name', 'autostash'].map(read))
  if (!start) {
    await runGit(root, ['rebase', '--abort'], OPTIONS)
    return []
  }
  const branch = place.startsWith('refs/heads/') ? place : null
  // A rebase works without a branch. With one checked out, its steps are still open, or the person has left it for that branch. A
  // reset would move that branch, and undo what is staged there.
  const isOpen = await hasOpenSteps(repository)
  const current = await currentBranch(root)
  const isElsewhere = isOpen || current !== null
  if (!isElsewhere) {
    // The branch may have got commits since, because git leaves it as it is until the rebase ends.
    const before = (branch && (await findCommit(root, branch))) ?? start
    await requireNothingOverwritten(repository, before, { onlyIgnored: true })
    await resetFiles(repository, before, ['reset', '--quiet', '--merge', before])
  }
  await runGit(root, ['rebase', '--quit'], OPTIONS)
  if (branch && !isElsewhere)
    await runGit(root, ['symbolic-ref', '-m', `rebase (abort): returning to ${branch}`, 'HEAD', branch])
  // `git rebase --quit` has moved the changes that autostash set aside to the list of stashes. They stay there if they can't be
  // restored, and where another branch was checked out since.
  const isOtherBranch = !isOpen && current !== null && `refs/heads/${current}` !== branch
  const isBack =
    !stash ||
    (!isOtherBranch &&
      (await popStash({ cwd: root, stashId: stash }).then(
        () => true,
        () => false,
      )))
  if (isBack) return []
  const names = await runGit(root, ['diff', '--name-only', '--no-renames', '-z', `${stash}^1`, stash])
  return names.split('\0').filter(Boolean)
}
/** Aborts an operation. Returns files whose earlier changes are only in the latest stash now. */
export async function undoOperation(repository: Repository, command: string): Promise<string[]> {
  const { root } = repository
  // Updates the file times in the index. Otherwise, git would take a file for changed that was rewritten with the same text.
  // If another program has locked the index, the next command says so.
  await runGit(root, ['update-index', '-q', '--unmerged', '--refresh'], { goodCodes: [1, 128] })
  const undone =
    command === 'rebase'
      ? undoRebase(repository)
      : resetFiles(repository, 'HEAD', [command, '--abort']).then(() => [])
  return await undone.catch(explainRefusedUndo)
}

/**
 * Aborts an operation that Orvo started and can't finish. Spares what others staged meanwhile, which git's `--abort` alone would
 * reset.
 */
export async function takeBackBegun(repository: Repository): Promise<void> {
  const operation = await readOperation(repository.gitDir, [])
  if (!operation || operation.kind === 'bisect') return
  await spareOthers(repository)
  await undoOperation(repository, COMMANDS[operation.kind])
}

/** Tells if a command stopped at conflicts. Git may have resolved them itself by now (`rerere.autoUpdate`). */
export const isAtConflicts = (error: GitError, conflicted: readonly string[]): boolean =>
  conflicted.length > 0 || /^CONFLICT /m.test(error.output)

/**
 * Starts a git command that may stop at conflicts, which the person then resolves. If a hook was stopped, or a single cherry-pick
 * or revert fails for another reason, everything is reset to the state before.
 */
export async function beginOperation(
  repository: Repository,
  args: readonly string[],
  /** The commit or tree whose files the command writes first, if known. */
  target: string | null,
  options: GitOptions = OPTIONS,
): Promise<void> {
  const { gitDir, root } = repository
  await requireNothingBegun(gitDir)
  const isRebase = args[0] === 'rebase' || args.some(arg => /^--rebase(=|$)/.test(arg))
  if (target) await requireNothingOverwritten(repository, target, { isRebase })
  const before = await findCommit(root, 'HEAD')
  // A fast-forward leaves uncommitted changes where they are.
  const setsAside = /^(merge|pull)$/.test(args[0]!) && !args.includes('--ff-only')
  const kept = setsAside ? await recordChanges(repository) : null
  try {
    await runGit(root, args, options)
  } catch (fault) {
    const error = fault as GitError
    // The rebase failed already when it checked out the commit that it was to go on from.
    if ((await readOperation(gitDir, []))?.kind === 'rebase' && (await findCommit(root, 'HEAD')) === before)
      await runGit(root, ['rebase', '--quit'])
    const { conflicted, operation } = await readState(repository)
    if (isAtConflicts(error, conflicted)) throw reword(error, error.message, 'conflicts')
    const isOneCommit = /^(cherry-pick|revert)$/.test(args[0]!)
    if (error.reason === 'stopped' || isOneCommit) await takeBackBegun(repository)
    // A revert that couldn't be committed stays staged, but git records no operation that could be aborted. So it is reset here.
    const isLeft = isOneCommit && !operation && target && !error.output.includes('would be overwritten')
    if (isLeft && !(await runGit(root, ['diff-index', '--cached', '--name-only', target])))
      await runGit(root, ['reset', '--quiet', '--merge']).catch(explainRefusedUndo)
    if (await isHeldByOperation(gitDir)) throw error
    await giveBack(repository, error, target).catch(async (left: GitError) => {
      if (!kept || !(await listIfLost(root, kept))) throw left
      throw tellMore(left, 'Your changes in other files are in the latest stash.')
    })
  }
}

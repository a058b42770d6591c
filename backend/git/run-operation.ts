import { isUtf8 } from 'node:buffer'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { GitOperation, GitOperationResult } from '@shared/contract/git.ts'
import { branchLabel, isOwnBranch } from '@shared/project-envs.ts'
import { currentBranch, requireStill } from './current-branch.ts'
import { requireMergeRoom, tryChange } from './merge-room.ts'
import {
  countNewMessages,
  hasJoinedCommits,
  NAMES,
  readBisectStart,
  readCommitsToDo,
  readOperation,
} from './operation.ts'
import { requireNothingOverwritten, requireNothingOverwrittenBy } from './overwrites.ts'
import { forgetKept, keepWritten } from './write-stashes.ts'
import { readRepoSnapshot } from './watch/repo-snapshot.ts'
import { findCommit, type Repository, requireCommit, requireRepository } from './repository.ts'
import { GitError, tellMore, unresolvedError } from './git-error.ts'
import { runGit } from './run-git.ts'
import { requireNoSettledMerge } from './settled-merges.ts'
import {
  beginOperation,
  COMMANDS,
  explainRefusedUndo,
  hasOpenSteps,
  isAtConflicts,
  OPTIONS,
  readState,
  requireChangesBack,
  spareOthers,
  undoOperation,
} from './undo-operation.ts'
import { readGitStatus } from './worktrees/worktree-changes.ts'

interface InFolder {
  cwd: string
}
interface InCheckout extends InFolder {
  branch?: string | null
}
type Result = Promise<GitOperationResult>

const USUAL_LIMIT = 10

/**
 * Waits for a git command that may stop at conflicts. Conflicts are part of the answer, because the person can resolve them. Any
 * other failure is thrown.
 */
async function tellOutcome(cwd: string, repository: Repository, run: Promise<unknown>): Result {
  let failure: GitError | undefined
  await run.catch((error: GitError) => (failure = error))
  const state = await readState(repository)
  const { conflicted, operation } = state
  const isPaused = operation && (failure ? isAtConflicts(failure, conflicted) : conflicted.length > 0)
  if (failure && (failure.reason === 'wouldLose' || !isPaused)) throw failure
  requireChangesBack(state)
  const repoSnapshot = await readRepoSnapshot({ cwd, limit: USUAL_LIMIT })
  return isPaused ? { status: 'conflicts', operation, repoSnapshot } : { status: 'done', repoSnapshot }
}

/** Returns the short name of a branch, so that git's messages contain that name. For anything else, returns the commit's id. */
export async function resolveBranch(root: string, name: string): Promise<string> {
  const short = name.replace(/^refs\/(heads|remotes)\//, '')
  for (const place of ['heads', 'remotes'])
    if (!short.startsWith('-') && (await findCommit(root, `refs/${place}/${short}`)))
      // When a tag has the same name, git would take the short name for the tag.
      return (await findCommit(root, `refs/tags/${short}`)) ? `${place}/${short}` : short
  return await requireCommit(root, name)
}

/**
 * Returns arguments that set the merge commit's message. It names branches created by Orvo without their prefix, as the window
 * does.
 */
async function nameMerge(root: string, merged: string): Promise<string[]> {
  const into = (await currentBranch(root)) ?? 'HEAD'
  if (![merged, into].some(isOwnBranch)) return ['--no-edit']
  const isRemote = (await findCommit(root, `refs/remotes/${merged}`)) !== null
  const kind = isRemote ? 'remote-tracking branch' : /^[\da-f]{40,}$/.test(merged) ? 'commit' : 'branch'
  return ['-m', `Merge ${kind} '${branchLabel(merged)}' into ${branchLabel(into)}`]
}
export async function mergeBranch(request: InCheckout & { name: string; noFf: boolean }): Result {
  const { cwd, name, noFf } = request
  const repository = await requireRepository(cwd)
  await requireStill(repository.root, request.branch, 'nothing was merged')
  const branch = await resolveBranch(repository.root, name)
  const how = noFf ? ['--no-ff'] : []
  const args = ['merge', ...how, ...(await nameMerge(repository.root, branch)), branch]
  const tree = await requireMergeRoom(repository, branch, { noFf })
  return await tellOutcome(cwd, repository, beginOperation(repository, args, tree))
}
export async function rebaseBranch({ cwd, branch, onto }: InCheckout & { onto: string }): Result {
  const repository = await requireRepository(cwd)
  await requireStill(repository.root, branch, 'nothing was rebased')
  const target = await resolveBranch(repository.root, onto)
  await requireNoSettledMerge(repository.root, [target], 'Merge instead.')
  return await tellOutcome(cwd, repository, beginOperation(repository, ['rebase', target], target))
}

/** A merge commit has several parents. To repeat or revert it, git has to be told with which parent its changes are compared. */
async function mainline(root: string, sha: string): Promise<string[]> {
  return (await findCommit(root, `${sha}^2`)) ? ['--mainline', '1'] : []
}
interface OneCommit extends InCheckout {
  sha: string
}
async function repeatCommit({ branch, cwd, sha }: OneCommit, command: readonly string[]): Result {
  const repository = await requireRepository(cwd)
  const { root } = repository
  await requireStill(root, branch, 'nothing was changed')
  const commit = await requireCommit(root, sha)
  const args = [...command, ...(await mainline(root, commit)), commit]
  const change = [await findCommit(root, `${commit}^`), commit] as const
  const [from, to] = command[0] === 'revert' ? change.toReversed() : change
  const { tree } = await tryChange(root, from!, to!).catch(() => ({ tree: null }))
  // Git before 2.38 can't predict the resulting tree. So what the commit itself adds is checked.
  if (!tree && from && to) await requireNothingOverwritten(repository, to, { from })
  const begun = beginOperation(repository, args, tree).catch((error: GitError) => {
    if (/is now empty|nothing to commit/.test(error.output ?? ''))
      throw new GitError(
        command[0] === 'revert'
          ? 'Nothing of this commit is left here to revert.'
          : 'All that this commit changes is there already.',
      )
    throw error
  })
  return await tellOutcome(cwd, repository, begun)
}
export const cherryPickCommit = (request: OneCommit) => repeatCommit(request, ['cherry-pick'])
export const revertCommit = (request: OneCommit) => repeatCommit(request, ['revert', '--no-edit'])

/**
 * Refuses to go on with a rebase away from its own place. As long as its steps are open in the editor of a terminal, git would repeat
 * commits where they are, and leave them out of the rebase that begins when that editor is closed. If a branch was checked out since,
 * git would repeat the other commits there, and end with that branch's commits in place of those repeated before.
 */
async function requireAtRebase(repository: Repository): Promise<void> {
  if (await hasOpenSteps(repository))
    throw new GitError(
      'The steps of this rebase are still open in an editor, and nothing has begun. Save and close them there, or abort the rebase.',
    )
  const branch = await currentBranch(repository.root)
  if (branch)
    throw new GitError(
      `${branch} is checked out, and the rebase would go on there. Abort the rebase, then begin it anew.`,
    )
}

/** Refuses to continue a rebase that would ask for new commit messages, because git would keep the old ones without a word. */
async function requireNoNewMessages(gitDir: string): Promise<void> {
  const count = await countNewMessages(gitDir)
  if (count)
    throw new GitError(
      `This rebase asks for ${count > 1 ? `${count} new commit messages` : 'a new commit message'}, which only a terminal can do: git rebase --continue`,
      'needsTerminal',
    )
}
/** Files in which git keeps the message and the author of a commit until its conflicts are resolved. */
const PREPARED = [
  'MERGE_MSG',
  ...['message', 'author-script'].map(name => `rebase-merge/${name}`),
  ...['final-commit', 'author-script'].map(name => `rebase-apply/${name}`),
]
/**
 * Returns the setting with which git can read the message that it has prepared. In a terminal, git writes it in the person's encoding,
 * such as Shift_JIS.
 */
async function readEncoding({ gitDir, root }: Repository): Promise<string[]> {
  const files = PREPARED.map(name => readFile(join(gitDir, name)).catch(() => Buffer.alloc(0)))
  if (isUtf8(Buffer.concat(await Promise.all(files)))) return []
  const settings = await runGit(root, ['config', '--get-all', 'i18n.commitEncoding'])
  // The last one is given with each command of Orvo.
  const encoding = settings.trim().split('\n').at(-2)
  return encoding ? ['-c', `i18n.commitEncoding=${encoding}`] : []
}
/**
 * Returns the arguments that let a rebase go on. Where it joins commits, git puts comments of its own between their messages, such
 * as "# This is a combination of 2 commits.", and takes them out only by its default rule for messages. So that this spares lines
 * such as "#12 Dearer pears", comments begin with a character that no message has. Git may have begun to join messages before.
 */
async function goOnWithRebase(repository: Repository, step: '--continue' | '--skip'): Promise<string[]> {
  const { gitDir } = repository
  const encoding = await readEncoding(repository)
  if (!(await hasJoinedCommits(gitDir))) return [...encoding, 'rebase', step]
  const joined = await readFile(join(gitDir, 'rebase-merge', 'message-squash'), 'utf8').catch(() => '')
  const [sign = '\u0001'] = /^\S+/.exec(joined) ?? []
  if (joined.split('\n').some(line => line.startsWith(sign) && /^\S/.test(line.slice(sign.length))))
    throw new GitError(
      `This rebase joins messages with lines that begin with “${sign}”, which git would leave out. Continue it in a terminal: git rebase ${step}`,
      'needsTerminal',
    )
  return [...encoding, '-c', 'commit.cleanup=default', '-c', `core.commentChar=${sign}`, 'rebase', step]
}
/** Git's list of conflicts at the end of a prepared message. Its lines begin with the person's own comment character. */
const CONFLICT_LIST = /\n(?:\S+ -+ >8 -+\n(?:\S.*\n)*)?(\S+) Conflicts:\n(?:\1\t.*\n)+$/
/**
 * Commits what was resolved, with the message that git has prepared. `git cherry-pick --continue` and `git revert --continue`
 * would leave out its lines that begin with "#".
 */
async function commitResolved(repository: Repository): Promise<void> {
  const { gitDir, root } = repository
  const file = join(gitDir, 'MERGE_MSG')
  // The message may be in an older encoding. Latin-1 has one character for each byte, so none is lost.
  const message = await readFile(file, 'latin1').catch(() => null)
  // Between two commits of a longer cherry-pick, nothing is prepared.
  if (message === null) return
  await writeFile(file, message.replace(CONFLICT_LIST, '\n'), 'latin1')
  await runGit(root, [...(await readEncoding(repository)), 'commit', '--quiet', '--no-edit'], OPTIONS)
}

/**
 * Continues an operation after its conflicts were resolved. If the resolved commit has no changes left, it is skipped. A rebase
 * skips such commits itself, while a cherry-pick or revert fails.
 */
async function goOn(repository: Repository, kind: GitOperation['kind']): Promise<void> {
  const { gitDir, root } = repository
  const command = COMMANDS[kind]
  if (kind === 'rebase') {
    await requireNoNewMessages(gitDir)
    // Git refuses unstaged changes, too, but its message wrongly names conflicts as the reason.
    const unstaged = await runGit(root, ['diff', '--name-only', '--ignore-submodules', '-z'])
    const [file, ...others] = unstaged.split('\0').filter(Boolean)
    if (file)
      throw new GitError(
        `Changes in ${[file, ...others.slice(0, 2)].join(', ')}${others.length > 2 ? ' and more' : ''} aren't staged. Stage or discard them, then continue.`,
      )
    await runGit(root, await goOnWithRebase(repository, '--continue'), OPTIONS)
    return
  }
  if (kind === 'am') {
    await runGit(root, [...(await readEncoding(repository)), 'am', '--quiet', '--continue'], OPTIONS)
    return
  }
  await commitResolved(repository).catch(async (error: GitError) => {
    const { entries } = await readGitStatus({ root }, 'normal')
    const isLeft = entries.some(({ unstagedKind }) => unstagedKind !== 'untracked')
    if (isLeft || !/is now empty|nothing (added )?to commit/.test(error.output)) throw error
    await runGit(root, [command, '--skip'], OPTIONS)
  })
  // Several commits may have been picked or reverted in a terminal.
  if ((await readOperation(gitDir, []))?.kind === kind) await runGit(root, [command, '--continue'], OPTIONS)
}
interface Control extends InFolder {
  asked?: Pick<GitOperation, 'kind' | 'step'>
}
async function control({ asked, cwd }: Control, step: 'continue' | 'skip' | 'abort'): Result {
  const repository = await requireRepository(cwd)
  const { operation, conflicted } = await readState(repository)
  if (!operation) throw new GitError('Nothing is in progress here any more.')
  if (step === 'continue' && conflicted.length) throw unresolvedError('continuing')
  const { kind } = operation
  if (asked && (asked.kind !== kind || (step === 'skip' && asked.step !== operation.step)))
    throw new GitError('This has gone on since you were asked. Look again: nothing was changed.')
  const run = (...args: string[]) =>
    tellOutcome(cwd, repository, runGit(repository.root, args, OPTIONS).catch(explainRefusedUndo))
  if (kind === 'bisect') {
    const name = step === 'abort' && (await readBisectStart(repository.gitDir))
    const start = name && (await findCommit(repository.root, name))
    if (start) await requireNothingOverwritten(repository, start)
    return await run('bisect', step === 'abort' ? 'reset' : 'skip')
  }
  if (step !== 'abort') {
    if (kind === 'rebase') await requireAtRebase(repository)
    await requireNothingOverwrittenBy(repository, await readCommitsToDo(repository.gitDir))
  }
  if (step === 'continue') return await tellOutcome(cwd, repository, goOn(repository, kind))
  // Skipping and aborting reset files, so unrelated changes have to be spared.
  const isRebaseSkipped = kind === 'rebase' && step === 'skip'
  await spareOthers(repository, isRebaseSkipped ? 'rebase --skip' : undefined)
  const why = `Before the ${NAMES[kind]} was ${step === 'skip' ? 'skipped' : 'aborted'}`
  const kept = await keepWritten(repository, why)
  const undo = async (): Result => {
    if (isRebaseSkipped) return await run(...(await goOnWithRebase(repository, '--skip')))
    if (step === 'skip') return await run(COMMANDS[kind], '--skip')
    const stashed = await undoOperation(repository, COMMANDS[kind])
    return { status: 'done', repoSnapshot: await readRepoSnapshot({ cwd, limit: USUAL_LIMIT }), stashed }
  }
  const result = await undo().catch(async (error: GitError) => {
    if (!kept || (await forgetKept(repository.root, kept))) throw error
    throw tellMore(error, 'What was written since the conflicts is in the latest stash.')
  })
  const isNeeded = kept && !(await forgetKept(repository.root, kept))
  return { ...result, stashed: [...(isNeeded ? kept.files : []), ...(result.stashed ?? [])] }
}
export const continueOperation = (request: Control) => control(request, 'continue')
export const skipOperation = (request: Control) => control(request, 'skip')
export const abortOperation = (request: Control) => control(request, 'abort')

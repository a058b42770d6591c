import type { GitOperation, GitOperationResult } from '@shared/contract/git.ts'
import { unstage } from './changes.ts'
import { readOperation } from './operation.ts'
import { readRepoSnapshot } from './watch/repo-snapshot.ts'
import { requireStill } from './remotes.ts'
import { findCommit, type Repository, requireCommit, requireRepository } from './repository.ts'
import { GitError, runGit } from './run-git.ts'
import { readGitStatus } from './worktrees/worktree-changes.ts'

interface InFolder {
  cwd: string
}
interface InCheckout extends InFolder {
  branch?: string | null
}
type Result = Promise<GitOperationResult>

const USUAL_LIMIT = 10
/** Messages are taken as they are. */
const OPTIONS = { env: { GIT_EDITOR: 'true', GIT_SEQUENCE_EDITOR: 'true' }, timeoutMs: 30 * 60_000 }

async function readState(repository: Repository) {
  const { entries } = await readGitStatus(repository, 'normal')
  const conflicted = entries.filter(({ conflictStatus }) => conflictStatus).map(({ path }) => path)
  return { conflicted, operation: await readOperation(repository.gitDir, conflicted) }
}

/** Conflicts are an outcome that a person goes on from; everything else that stops git is a failure. */
async function runOperation(cwd: string, repository: Repository, args: readonly string[]): Result {
  let failure: unknown
  await runGit(repository.root, args, OPTIONS).catch((error: unknown) => (failure = error))
  const { conflicted, operation } = await readState(repository)
  if (failure && !(operation && conflicted.length)) throw failure
  const repoSnapshot = await readRepoSnapshot({ cwd, limit: USUAL_LIMIT })
  return operation && conflicted.length
    ? { status: 'conflicts', operation, repoSnapshot }
    : { status: 'done', repoSnapshot }
}

/** The name of a branch, so that what is done with it is told by it; a commit else. */
async function resolveBranch(root: string, name: string): Promise<string> {
  const short = name.replace(/^refs\/(heads|remotes)\//, '')
  for (const place of ['heads', 'remotes'])
    if (!short.startsWith('-') && (await findCommit(root, `refs/${place}/${short}`))) return short
  return await requireCommit(root, name)
}

export async function mergeBranch(request: InCheckout & { name: string; noFf: boolean }): Result {
  const { cwd, name, noFf } = request
  const repository = await requireRepository(cwd)
  await requireStill(repository.root, request.branch, 'nothing was merged')
  const branch = await resolveBranch(repository.root, name)
  return await runOperation(cwd, repository, ['merge', '--no-edit', ...(noFf ? ['--no-ff'] : []), branch])
}
export async function rebaseBranch({ cwd, branch, onto }: InCheckout & { onto: string }): Result {
  const repository = await requireRepository(cwd)
  await requireStill(repository.root, branch, 'nothing was rebased')
  return await runOperation(cwd, repository, ['rebase', await resolveBranch(repository.root, onto)])
}

/** A merge is taken with what it brought into its first parent. */
async function mainline(root: string, sha: string): Promise<string[]> {
  return (await findCommit(root, `${sha}^2`)) ? ['--mainline', '1'] : []
}
interface OneCommit extends InCheckout {
  sha: string
}
async function repeatCommit(
  { branch, cwd, sha }: OneCommit,
  [command, ...options]: readonly string[],
): Result {
  const repository = await requireRepository(cwd)
  const { root } = repository
  await requireStill(root, branch, 'nothing was changed')
  const commit = await requireCommit(root, sha)
  try {
    return await runOperation(cwd, repository, [
      command!,
      ...options,
      ...(await mainline(root, commit)),
      commit,
    ])
  } catch (error) {
    // Nothing is left of it to commit, which git takes for a step that waits.
    if ((await readState(repository)).operation) await runGit(root, [command!, '--abort']).catch(() => {})
    if (/is now empty|nothing to commit/.test((error as GitError).output ?? ''))
      throw new GitError('All that this commit changes is there already.')
    throw error
  }
}
export const cherryPickCommit = (request: OneCommit) => repeatCommit(request, ['cherry-pick'])
export const revertCommit = (request: OneCommit) => repeatCommit(request, ['revert', '--no-edit'])

const COMMANDS = {
  merge: 'merge',
  rebase: 'rebase',
  cherryPick: 'cherry-pick',
  revert: 'revert',
  bisect: 'bisect',
}

/** What was changed since and has nothing to do with what waits. Git notes its own changes where it stops at conflicts. */
async function listOthers(repository: Repository): Promise<string[]> {
  const args = ['diff', '--name-only', '--no-renames', '-z', 'HEAD', 'AUTO_MERGE', '--']
  const own = await runGit(repository.root, args).catch(() => null)
  if (own === null) return []
  const known = new Set(own.split('\0'))
  const { entries } = await readGitStatus(repository, 'normal')
  return entries.flatMap(({ conflictStatus, path, stagedKind, unstagedKind }) =>
    conflictStatus || known.has(path) || (!stagedKind && unstagedKind === 'untracked') ? [] : path,
  )
}
const wouldLose = (path: string) =>
  new GitError(
    `${path} was changed since, and that would be lost. Take that change back or copy it elsewhere, then try again.`,
  )
async function spareOthers(repository: Repository, command: string): Promise<void> {
  const others = await listOthers(repository)
  // A rebase gives every file back as it was, the others only what is staged.
  if (others[0] !== undefined && command === 'rebase') throw wouldLose(others[0])
  if (others.length) await unstage(repository.root, { place: null, only: others })
}
async function undoOperation(root: string, command: string): Promise<void> {
  // It takes a file for changed that was only written anew.
  await runGit(root, ['update-index', '-q', '--unmerged', '--refresh'], { goodCodes: [1] })
  await runGit(root, [command, '--abort'], OPTIONS).catch((error: GitError) => {
    const changed = /Entry '(.+)' not uptodate/.exec(error.output)?.[1]
    throw changed ? wouldLose(changed) : error
  })
}
interface Control extends InFolder {
  asked?: Pick<GitOperation, 'kind' | 'step'>
}
async function control({ asked, cwd }: Control, step: 'continue' | 'skip' | 'abort'): Result {
  const repository = await requireRepository(cwd)
  const { operation, conflicted } = await readState(repository)
  if (!operation) throw new GitError('Nothing is in progress here any more.')
  if (step === 'continue' && conflicted.length) throw new GitError('Resolve the conflicts before continuing.')
  const { kind } = operation
  if (asked && (asked.kind !== kind || (step === 'skip' && asked.step !== operation.step)))
    throw new GitError('This has gone on since you were asked. Look again: nothing was changed.')
  if (kind === 'bisect')
    return await runOperation(cwd, repository, step === 'abort' ? ['bisect', 'reset'] : ['bisect', 'skip'])
  // A step that is skipped is undone, too.
  if (step !== 'continue') await spareOthers(repository, COMMANDS[kind])
  if (step !== 'abort') return await runOperation(cwd, repository, [COMMANDS[kind], `--${step}`])
  await undoOperation(repository.root, COMMANDS[kind])
  return { status: 'done', repoSnapshot: await readRepoSnapshot({ cwd, limit: USUAL_LIMIT }) }
}
export const continueOperation = (request: Control) => control(request, 'continue')
export const skipOperation = (request: Control) => control(request, 'skip')
export const abortOperation = (request: Control) => control(request, 'abort')

export interface ResetBranch extends InCheckout {
  sha: string
  mode: 'soft' | 'mixed' | 'hard'
  /** Keeps what isn't committed in a stash. */
  stashFirst: boolean
}
export async function resetBranch({ branch, cwd, sha, mode, stashFirst }: ResetBranch): Promise<null> {
  const { root } = await requireRepository(cwd)
  await requireStill(root, branch, 'nothing was reset')
  const commit = await requireCommit(root, sha)
  if (!['soft', 'mixed', 'hard'].includes(mode)) throw new GitError(`There is no reset “${mode}”.`)
  if (stashFirst && (await readGitStatus({ root }, 'normal')).entries.length)
    await runGit(root, [
      'stash',
      'push',
      '--include-untracked',
      '--message',
      `Before the reset to ${commit.slice(0, 8)}`,
    ])
  await runGit(root, ['reset', '--quiet', `--${mode}`, commit])
  return null
}

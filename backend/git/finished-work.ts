import { writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import { randomUUID } from 'node:crypto'
import { nameFew } from '@shared/count-text.ts'
import { type Failure, toFailure } from '@shared/errors.ts'
import { getRelativePath } from '@shared/paths.ts'
import { isOwnBranch } from '@shared/project-envs.ts'
import { branchPlace } from '@shared/remote-places.ts'
import { removeFile } from '@system/files.ts'
import { runAlone } from './alone.ts'
import { findBranchCheckout } from './branch-holders.ts'
import { findFreeBranch } from './branch-names.ts'
import { addListed, commitChanges, LISTED, listPaths, stageAll } from './changes.ts'
import { switchTo } from './check-out.ts'
import { currentBranch } from './current-branch.ts'
import { giveBack } from './give-back.ts'
import { tryChange } from './merge-room.ts'
import { listOthers } from './overwrites.ts'
import { type OwnObjects, withOwnIndex, withOwnObjects } from './own-index.ts'
import { whileStoppable } from './remote-stops.ts'
import { publish } from './push.ts'
import { findCommit, type Repository, requireCommit, requireRepository, writeTree } from './repository.ts'
import { GitError } from './git-error.ts'
import { runGit, runGitBytes } from './run-git.ts'
import { listCommittable } from './submodules.ts'
import { findBrought, noteBrought } from './worktrees/brought-work.ts'
import { findArrival, findArrivedAt } from './worktrees/arrival.ts'
import { noteOwnBranch } from './worktrees/own-branch.ts'
import { findWayAhead, tryAhead } from './worktrees/renew-worktree.ts'
import { captureState } from './worktrees/capture-state.ts'
import { hidesNewFiles } from './worktrees/worktree-changes.ts'
import { findMissingWork, findRemovedStart, mergeTrees, mergeWorktree } from './worktrees/worktree-merge.ts'

const MAX_PATHS = 100
/** Options for `git diff` that give a patch which `git apply` accepts, whatever the person's diff settings are. */
const PATCH = [
  '--binary',
  '--full-index',
  '--no-renames',
  '--no-color',
  '--no-ext-diff',
  '--no-textconv',
  '--no-relative',
  '--src-prefix=a/',
  '--dst-prefix=b/',
  '--unified=3',
  '--submodule=short',
]

export interface TaskWork {
  projectCwd: string
  /** The worktree in which the task's work was done. Null if it was done in the project's own folder. */
  worktreePath: string | null
  /** The branch that the worktree was created from, if known. */
  beganOn: string | null
  mode: MigrateWork['mode']
  paths: readonly string[]
}
export interface FinishedWork {
  files: number
  commits: number
  /** Paths of the changed files, up to `MAX_PATHS`. */
  paths: string[]
  /** The branch that the work is merged into: the one that it began on, or else the one checked out in the project's folder. */
  targetBranch: string | null
  /** The branch that is checked out in the project's folder, if that isn't `targetBranch`. */
  checkedOut: string | null
  /** An uncommitted file in the project's folder that prevents the merge. */
  blockedBy: string | null
  conflict: Failure | null
  /** Why the merge would bring only a part of the work, or more than it. */
  missing: Failure | null
  /** Whether there are uncommitted changes, which are committed first. */
  isUncommitted: boolean
  /** Whether a merge gets a commit of its own, because the target branch has other commits. */
  needsMerge: boolean
}
interface FolderChanges {
  own: string[]
  others: string[]
}
/**
 * Lists the new files among those that agents have written, if the person has git hide new files. Git leaves them out of a commit of
 * all changes then.
 */
async function listHidden(root: string, paths: readonly string[]): Promise<string[]> {
  if (!(await hidesNewFiles(root))) return []
  const here = paths.flatMap(path => (isAbsolute(path) ? getRelativePath(path, root) : path) || [])
  const found = await listOthers(root, here, {}, '--exclude-standard')
  // Git also lists all that lies in a folder which has replaced a file.
  return found.filter(name => here.includes(name))
}
async function findFolderChanges(root: string, paths: readonly string[]): Promise<FolderChanges> {
  const wanted = new Set(paths)
  const entries = await listCommittable(root)
  const isOwn = (path: string) => wanted.has(join(root, path)) || wanted.has(path)
  const changed = entries.flatMap(({ path, previousPath }) => {
    const own = isOwn(path) || (previousPath !== null && isOwn(previousPath))
    return (previousPath ? [previousPath, path] : [path]).map(name => ({ name, own }))
  })
  const names = (own: boolean) => changed.filter(change => change.own === own).map(({ name }) => name)
  return { own: [...names(true), ...(await listHidden(root, paths))], others: names(false) }
}

interface BroughtWork {
  mode: MigrateWork['mode']
  /** Last commit of the worktree whose changes are in the project's folder already. */
  base: string
  /** The commit in the project's folder. */
  target: string
  worktreePath: string
  /** The commit with everything in the worktree, and where its objects are. */
  state: string
  objects?: OwnObjects
}
interface LeftToBring {
  /** The commit since which the worktree's changes are missing in the project's folder. */
  from: string
  files: string[]
  /** The project folder's present content in these files, as a tree. */
  onto: string
  /** A file in which the project's folder has uncommitted changes that didn't come from this worktree. */
  blockedBy: string | null
}
/** Finds what is still to be brought from a worktree into the project's folder. Only uncommitted changes there may be in the way. */
async function findLeftToBring(
  { gitDir, root }: Repository,
  { base, mode, objects = {}, state, target, worktreePath }: BroughtWork,
): Promise<LeftToBring> {
  const brought = mode === 'uncommittedChanges' ? await findBrought(worktreePath) : null
  const since = brought && (await findLeftSince({ gitDir, root }, { base, brought, objects, state, target }))
  if (since) return since
  const files = await listChanged(root, base, state, objects)
  const { own } = await findFolderChanges(root, files)
  return { from: base, files, onto: target, blockedBy: own[0] ?? null }
}
async function listChanged(root: string, from: string, to: string, objects: OwnObjects): Promise<string[]> {
  const args = ['diff', '--name-only', '--no-renames', '-z', from, to]
  const names = await runGit(root, args, { env: { ...objects } })
  return names.split('\0').filter(Boolean)
}
/** Finds what was added since `brought`. Null if the person has discarded what was brought then, so that all of it is missing. */
async function findLeftSince(
  { gitDir, root }: Pick<Repository, 'gitDir' | 'root'>,
  {
    base,
    brought,
    objects,
    state,
    target,
  }: Required<Omit<BroughtWork, 'mode' | 'worktreePath'>> & {
    brought: string
  },
): Promise<LeftToBring | null> {
  const list = (from: string, to: string) => listChanged(root, from, to, objects)
  const [before, files] = [await list(base, brought), await list(brought, state)]
  const { own } = await findFolderChanges(root, [...before, ...files])
  const onto = await withOwnIndex(gitDir, async index => {
    const env = { ...index, ...objects }
    await runGit(root, ['read-tree', target], { env })
    if (own.length) await addListed(root, ['add', '--all', '--force'], { env, ...listPaths(own) })
    return await writeTree(root, env)
  })
  const changed = new Set(await list(base, onto))
  if (before.some(path => !changed.has(path))) return null
  const different = new Set(await list(brought, onto))
  const blockedBy = own.find(path => files.includes(path) && different.has(path)) ?? null
  return { from: brought, files, onto, blockedBy }
}

/**
 * Refuses to bring new commits of submodules as uncommitted changes. Git applies no such change to files, and says nothing about
 * it.
 */
async function refuseSubmodules(
  root: string,
  { from, to, objects = {} }: { from: string; to: string; objects?: OwnObjects },
): Promise<Failure | null> {
  const args = ['diff', '--raw', '--no-renames', '--ignore-submodules=none', '-z', from, to]
  const listed = (await runGit(root, args, { env: { ...objects } })).split('\0')
  const paths = listed.filter((_, at) => /^:(?:\d+ )?160000 /.test(listed[at - 1] ?? ''))
  if (!paths.length) return null
  return {
    message: `New commits of ${nameFew(paths)} can't be brought as uncommitted changes. Merge the work instead, or commit it to a branch.`,
  }
}

export async function readTaskWork(work: TaskWork): Promise<FinishedWork> {
  const { paths, projectCwd, worktreePath } = work
  const repository = await requireRepository(projectCwd)
  const current = await currentBranch(projectCwd)
  if (!worktreePath) {
    const { own, others } = await findFolderChanges(repository.root, paths)
    const isUncommitted = own.length > 0
    const made = { commits: 0, isUncommitted, needsMerge: false }
    const found = { ...made, files: own.length, paths: own.slice(0, MAX_PATHS) }
    const blockedBy = others[0] ?? null
    return { ...found, targetBranch: current, checkedOut: null, blockedBy, conflict: null, missing: null }
  }
  const inWorktree = { ...work, current, worktreePath }
  return await withOwnObjects(repository, objects => readWorktreeWork(repository, inWorktree, objects))
}
async function readWorktreeWork(
  repository: Repository,
  {
    beganOn,
    current,
    mode,
    projectCwd,
    worktreePath,
  }: TaskWork & { current: string | null; worktreePath: string },
  objects: OwnObjects,
): Promise<FinishedWork> {
  // The branch that the work began on may have been merged and deleted since.
  const origin = beganOn && beganOn !== current ? await findCommit(projectCwd, `refs/heads/${beganOn}`) : null
  const targetBranch = origin ? beganOn : current
  const [target, head, state] = await Promise.all([
    origin ?? requireCommit(projectCwd, 'HEAD'),
    requireCommit(worktreePath, 'HEAD'),
    captureState(worktreePath, { objects }),
  ])
  const { left, since: base } = await findArrival({ cwd: projectCwd, head, target: targetBranch })
  const brought = { base, mode, objects, state, target, worktreePath }
  const { blockedBy, files, from } = await findLeftToBring(repository, brought)
  // Uncommitted changes count as one more commit, because they are committed before the merge.
  const total = left.length + (state === head ? 0 : 1)
  const isBrought = mode === 'uncommittedChanges' && !files.length
  const found = {
    files: files.length,
    commits: isBrought ? 0 : total,
    paths: files.slice(0, MAX_PATHS),
    isUncommitted: state !== head,
    needsMerge: (await runGit(projectCwd, ['rev-list', '--max-count=1', target, `^${head}`])) !== '',
    targetBranch,
    missing:
      (await findMissingWork(worktreePath, target, projectCwd)) ??
      (mode === 'uncommittedChanges'
        ? await refuseSubmodules(repository.root, { from, to: state, objects })
        : null) ??
      (targetBranch && total ? await findRemovedStart(worktreePath, targetBranch, target) : null),
  }
  if (origin) {
    // During a rebase in the project's folder, no branch is checked out there. The person has to end it first.
    const held = await findBranchCheckout(projectCwd, beganOn!).then(() => null, toFailure)
    return { ...found, checkedOut: held ? null : (current ?? 'no branch'), blockedBy: null, conflict: held }
  }
  const into = targetBranch ?? 'HEAD'
  const tryToMerge = async () => {
    const ahead = await findWayAhead({ cwd: worktreePath, targetBranch: into })
    const merged = ahead?.at ? await tryAhead(projectCwd, ahead, state, objects) : state
    await mergeTrees(projectCwd, into, target, merged, worktreePath, objects)
  }
  const conflict = total ? await tryToMerge().then(() => null, toFailure) : null
  return { ...found, checkedOut: null, blockedBy, conflict }
}

async function commitRest(worktreePath: string, message: string): Promise<void> {
  if (!(await listCommittable(worktreePath)).length) return
  await stageAll({ cwd: worktreePath })
  await commitChanges({ cwd: worktreePath, message, noVerify: false, autoStageAll: true })
}
export interface BranchWork {
  projectCwd: string
  branch: string
  message: string
}
/** Pushes the branch of a finished task. That may take long, so it isn't part of the commit, which locks the checkout. */
export async function pushTaskBranch({ cwd, branch }: { cwd: string; branch: string }): Promise<null> {
  await whileStoppable(branchPlace(cwd, branch), async () => {
    const { root } = await requireRepository(cwd)
    await publish(root, branch)
  })
  return null
}

type WorktreeBranch = BranchWork & { worktreePath: string }
async function moveOntoBranch({ worktreePath, message, branch: wanted }: WorktreeBranch): Promise<string> {
  await commitRest(worktreePath, message)
  const before = await currentBranch(worktreePath)
  // The branch isn't one that Orvo creates for worktrees. It comes from an earlier completion, or the person chose it, so it is
  // kept.
  if (before && !isOwnBranch(before)) return before
  const branch = await findFreeBranch(worktreePath, wanted)
  await switchTo(worktreePath, '--create', branch)
  await noteOwnBranch(worktreePath)
  if (before) await runGit(worktreePath, ['branch', '-D', '--', before])
  return branch
}
/**
 * Moves a worktree's work onto a new branch, which remains when the worktree is removed. Orvo's own branches are deleted then.
 */
export async function branchFromWorktree(request: WorktreeBranch): Promise<{ branch: string }> {
  const { projectCwd, worktreePath } = request
  return { branch: await runAlone([projectCwd, worktreePath], () => moveOntoBranch(request)) }
}

export interface MigrateWork {
  projectCwd: string
  worktreePath: string
  mode: 'merge' | 'uncommittedChanges'
  message: string
  into?: string | null
}
/** Brings the work of a worktree into the project's folder. If that fails, worktree and folder stay as they are. */
export async function migrateWorktree(request: MigrateWork): Promise<{ targetBranch: string | null }> {
  const { projectCwd, worktreePath, mode, message } = request
  const targetBranch = await currentBranch(projectCwd)
  if (request.into) await findBranchCheckout(projectCwd, request.into)
  if (request.into && targetBranch !== request.into)
    throw new GitError(`${request.into} is not checked out in the project folder any more.`)
  if (mode === 'merge' && !targetBranch)
    throw new GitError('No branch is checked out in the project folder. Check one out first.')
  const repository = await requireRepository(projectCwd)
  const { root } = repository
  const state = await captureState(worktreePath)
  const target = await requireCommit(root, 'HEAD')
  const head = await requireCommit(worktreePath, 'HEAD')
  const { since: base } = await findArrival({ cwd: root, head, target: targetBranch })
  const left = await findLeftToBring(repository, { base, mode, state, target, worktreePath })
  if (left.blockedBy)
    throw new GitError(`The project folder has uncommitted changes in ${left.blockedBy} already.`)
  if (mode === 'merge') {
    await mergeWorktree({
      projectCwd,
      worktreePath,
      targetBranch: targetBranch!,
      message,
      autoStageAll: true,
    })
    return { targetBranch }
  }
  const { from, onto } = left
  const refusal = await refuseSubmodules(root, { from, to: state })
  if (refusal) throw new GitError(refusal.message)
  const { conflicts, tree } = await tryChange(root, from, state, onto)
  if (conflicts.length)
    throw new GitError(`The changes don't fit the files of the project folder: ${conflicts.join(', ')}.`)
  const patch = await runGitBytes(root, ['diff', ...PATCH, onto, tree])
  const apply = ['apply', '--whitespace=nowarn', '-']
  if (patch.length)
    await runGit(root, apply, { input: patch }).catch((error: GitError) => giveBack(repository, error, tree))
  await noteBrought(worktreePath, state)
  return { targetBranch }
}

/** Tells if the project's folder contains the work of a branch. True if the branch is gone, because it can't be missed then. */
export async function hasWorkOf({ cwd, branch }: { cwd: string; branch: string }): Promise<boolean> {
  const target = await currentBranch(cwd)
  const head = branch === target ? null : await findCommit(cwd, `refs/heads/${branch}`)
  // A merge at a remote reaches the project's folder only with a pull, so the target branch there has to be at that commit.
  return !head || (await findArrivedAt({ cwd, head, target })) === (await requireCommit(cwd, 'HEAD'))
}

type FolderBranch = BranchWork & { paths: readonly string[]; stays: boolean }
interface FolderCommit {
  branch: string
  files: number
}
async function commitToBranch(root: string, request: FolderBranch): Promise<FolderCommit> {
  const before = await currentBranch(root)
  const head = await requireCommit(root, 'HEAD')
  const { own, others } = await findFolderChanges(root, request.paths)
  if (!own.length) throw new GitError("None of the agents' changes are left to commit.")
  if (others.length)
    throw new GitError(`The project folder has other uncommitted changes, as in ${others[0]}.`)
  const hidden = await listHidden(root, request.paths)
  const commit = async () => {
    if (hidden.length) await addListed(root, ['add', '--intent-to-add'], listPaths(hidden))
    await commitChanges({ cwd: root, message: request.message, noVerify: false, autoStageAll: true })
  }
  // The branch has earlier work of the same task.
  if (before === request.branch) {
    await commit()
    return { branch: before, files: own.length }
  }
  const branch = await findFreeBranch(root, request.branch)
  const goBack = () => switchTo(root, ...(before ? [before] : ['--detach', head]))
  try {
    await switchTo(root, '--create', branch)
    await commit()
  } catch (error) {
    await goBack()
    // `-d` deletes the new branch only if it has no commit of its own. It may have one, when a hook failed after the commit.
    await runGit(root, ['branch', '-d', '--', branch]).catch(() => {})
    throw error
  }
  if (!request.stays) await goBack()
  return { branch, files: own.length }
}
export async function branchFromFolder(request: FolderBranch): Promise<FolderCommit> {
  const { root } = await requireRepository(request.projectCwd)
  return await runAlone(root, () => commitToBranch(root, request))
}

export interface CommitFiles {
  cwd: string
  paths: readonly string[]
  message: string
}
/** Commits only the given files to the current branch. Other staged files stay staged. */
export async function commitFiles(
  request: CommitFiles,
): Promise<{ files: number; sha: string; branch: string }> {
  const { root } = await requireRepository(request.cwd)
  const { own: paths } = await findFolderChanges(root, request.paths)
  if (!paths.length) throw new GitError("None of the agents' changes are left to commit.")
  const list = listPaths(paths)
  await addListed(root, ['add', '--all'], list)
  const message = join(tmpdir(), `orvo-message-${randomUUID()}`)
  await writeFile(message, request.message)
  try {
    const options = { ...list, env: { GIT_EDITOR: 'true' }, timeoutMs: 30 * 60_000 }
    await runGit(root, ['commit', '--quiet', `--file=${message}`, '--only', ...LISTED], options)
  } finally {
    await removeFile(message)
  }
  // Git leaves the former text of files staged that a hook has formatted. The next commit would bring that text back.
  await runGit(root, ['reset', '--quiet', ...LISTED], list)
  const sha = await requireCommit(root, 'HEAD')
  return { files: paths.length, sha, branch: (await currentBranch(root)) ?? '' }
}

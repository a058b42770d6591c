import { rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { randomUUID } from 'node:crypto'
import { type Failure, toFailure } from '@shared/errors.ts'
import { branchPlace } from '@shared/remote-places.ts'
import { runAlone } from './alone.ts'
import { commitChanges } from './changes.ts'
import { switchTo } from './check-out.ts'
import { whileStoppable } from './remote-stops.ts'
import { publish } from './remotes.ts'
import { exactPath, findCommit, requireCommit, requireRepository } from './repository.ts'
import { GitError, runGit, runGitBytes } from './run-git.ts'
import { readGitStatus } from './worktrees/worktree-changes.ts'
import { currentBranch, OWN_BRANCHES } from './worktrees/worktrees.ts'
import { captureState, findMissingWork, mergeTrees, mergeWorktree } from './worktrees/worktree-merge.ts'

const MAX_PATHS = 100
/** One that fits whatever the person's settings make of a diff. */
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
  /** The worktree in which the work was done; null for the project's own folder. */
  worktreePath: string | null
  /** The branch that the worktree was made from, as far as that is known. */
  beganOn: string | null
  /** What the agents changed in the project's own folder. */
  paths: readonly string[]
}
export interface FinishedWork {
  files: number
  commits: number
  /** The first of the changed files. */
  paths: string[]
  /** Where the work belongs: the branch that it began on, or else what is checked out in the project's folder. */
  targetBranch: string | null
  /** What the project's folder has checked out in place of that. */
  checkedOut: string | null
  /** A file with changes of somebody else in the project's folder that are in the way. */
  blockedBy: string | null
  /** Why it can't be merged there. */
  conflict: Failure | null
  /** Why only a part of it would arrive. */
  missing: Failure | null
}
interface FolderChanges {
  /** Those of the given files that differ from the last commit. */
  own: string[]
  others: string[]
}
async function findFolderChanges(root: string, paths: readonly string[]): Promise<FolderChanges> {
  const wanted = new Set(paths)
  const { entries } = await readGitStatus({ root }, 'all')
  const isOwn = (path: string) => wanted.has(join(root, path)) || wanted.has(path)
  const changed = entries.flatMap(({ path, previousPath }) => {
    const own = isOwn(path) || (previousPath !== null && isOwn(previousPath))
    return (previousPath ? [previousPath, path] : [path]).map(name => ({ name, own }))
  })
  const names = (own: boolean) => changed.filter(change => change.own === own).map(({ name }) => name)
  return { own: names(true), others: names(false) }
}

/** What there is of a task's work, and where it would go. */
export async function readTaskWork(work: TaskWork): Promise<FinishedWork> {
  const { beganOn, paths, projectCwd, worktreePath } = work
  const current = await currentBranch(projectCwd)
  if (!worktreePath) {
    const { root } = await requireRepository(projectCwd)
    const { own, others } = await findFolderChanges(root, paths)
    const found = { files: own.length, commits: 0, paths: own.slice(0, MAX_PATHS) }
    const blockedBy = others[0] ?? null
    return { ...found, targetBranch: current, checkedOut: null, blockedBy, conflict: null, missing: null }
  }
  // That branch may be gone, merged itself.
  const origin = beganOn && beganOn !== current ? await findCommit(projectCwd, `refs/heads/${beganOn}`) : null
  const targetBranch = origin ? beganOn : current
  const [target, head, state] = await Promise.all([
    origin ?? requireCommit(projectCwd, 'HEAD'),
    requireCommit(worktreePath, 'HEAD'),
    captureState(worktreePath),
  ])
  const base = (await runGit(projectCwd, ['merge-base', target, state])).trim()
  const names = await runGit(projectCwd, ['diff', '--name-only', '--no-renames', '-z', base, state])
  const files = names.split('\0').filter(Boolean)
  const commits = Number(await runGit(projectCwd, ['rev-list', '--count', head, `^${target}`]))
  // What isn't committed yet will be one more.
  const total = commits + (state === head ? 0 : 1)
  const found = {
    files: files.length,
    commits: total,
    paths: files.slice(0, MAX_PATHS),
    targetBranch,
    missing: await findMissingWork(worktreePath, target),
  }
  if (origin) return { ...found, checkedOut: current ?? 'no branch', blockedBy: null, conflict: null }
  const { root } = await requireRepository(projectCwd)
  // What the work doesn't touch stays as it is, also when it isn't committed.
  const { own } = await findFolderChanges(root, files)
  const conflict = await mergeTrees(projectCwd, targetBranch ?? 'HEAD', target, state, worktreePath).then(
    () => null,
    toFailure,
  )
  return { ...found, checkedOut: null, blockedBy: own[0] ?? null, conflict }
}

async function commitRest(worktreePath: string, message: string): Promise<void> {
  const { entries } = await readGitStatus({ root: worktreePath }, 'normal')
  if (!entries.length) return
  await runGit(worktreePath, ['add', '--all', '--', ':/'])
  await commitChanges({ cwd: worktreePath, message, noVerify: false, autoStageAll: true })
}
/** The name itself, or with a number when there is such a branch. */
async function findFreeBranch(cwd: string, name: string): Promise<string> {
  await runGit(cwd, ['check-ref-format', `refs/heads/${name}`]).catch(() => {
    throw new GitError(`“${name}” can't be the name of a branch. Check the branch prefix in the settings.`)
  })
  let free = name
  for (let n = 2; await findCommit(cwd, `refs/heads/${free}`); n++) free = `${name}-${n}`
  return free
}

export interface BranchWork {
  projectCwd: string
  branch: string
  message: string
}
/** Gives away what a task has made. That may take long, so it is a step of its own. */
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
  // It has one from an earlier completion, or chosen by the person.
  if (before && !before.startsWith(OWN_BRANCHES)) return before
  const branch = await findFreeBranch(worktreePath, wanted)
  await switchTo(worktreePath, '--create', branch)
  if (before) await runGit(worktreePath, ['branch', '-D', '--', before])
  return branch
}
/** Moves a worktree onto a branch that stays when the worktree goes. */
export async function branchFromWorktree(request: WorktreeBranch): Promise<{ branch: string }> {
  const { projectCwd, worktreePath } = request
  return { branch: await runAlone([projectCwd, worktreePath], () => moveOntoBranch(request)) }
}

export interface MigrateWork {
  projectCwd: string
  worktreePath: string
  mode: 'merge' | 'uncommittedChanges'
  message: string
  /** Where the person was told that it goes. */
  into?: string | null
}
/** Brings the work of a worktree into the project's folder. Where it doesn't fit, both stay as they are. */
export async function migrateWorktree(request: MigrateWork): Promise<{ targetBranch: string | null }> {
  const { projectCwd, worktreePath, mode, message } = request
  const targetBranch = await currentBranch(projectCwd)
  if (request.into && targetBranch !== request.into)
    throw new GitError(`${request.into} is not checked out in the project folder any more.`)
  if (mode === 'merge' && !targetBranch)
    throw new GitError('No branch is checked out in the project folder. Check one out first.')
  const { root } = await requireRepository(projectCwd)
  const state = await captureState(worktreePath)
  const base = (await runGit(projectCwd, ['merge-base', 'HEAD', state])).trim()
  const touched = await runGit(projectCwd, ['diff', '--name-only', '--no-renames', '-z', base, state])
  const { own } = await findFolderChanges(root, touched.split('\0').filter(Boolean))
  if (own.length) throw new GitError(`The project folder has uncommitted changes in ${own[0]} already.`)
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
  const patch = await runGitBytes(projectCwd, ['diff', ...PATCH, base, state])
  if (patch.length)
    await runGit(root, ['apply', '--whitespace=nowarn', '-'], { input: patch }).catch((error: unknown) => {
      throw new GitError(`The changes don't fit the files of the project folder: ${(error as Error).message}`)
    })
  return { targetBranch }
}

type FolderBranch = BranchWork & { paths: readonly string[]; stays: boolean }
interface FolderCommit {
  branch: string
  files: number
  targetBranch: string | null
}
async function commitToBranch(root: string, request: FolderBranch): Promise<FolderCommit> {
  const before = await currentBranch(root)
  const head = await requireCommit(root, 'HEAD')
  const { own, others } = await findFolderChanges(root, request.paths)
  if (!own.length) throw new GitError("None of the agents' changes are left to commit.")
  if (others.length)
    throw new GitError(`The project folder has other uncommitted changes, as in ${others[0]}.`)
  const branch = await findFreeBranch(root, request.branch)
  const goBack = () => switchTo(root, ...(before ? [before] : ['--detach', head]))
  try {
    await switchTo(root, '--create', branch)
    await commitChanges({ cwd: root, message: request.message, noVerify: false, autoStageAll: true })
  } catch (error) {
    await goBack()
    // With a commit on it git leaves it: a hook may have failed only after that.
    await runGit(root, ['branch', '-d', '--', branch]).catch(() => {})
    throw error
  }
  if (!request.stays) await goBack()
  return { branch, files: own.length, targetBranch: before }
}
/** Commits what agents changed in the project's folder to a branch of its own. */
export async function branchFromFolder(request: FolderBranch): Promise<FolderCommit> {
  const { root } = await requireRepository(request.projectCwd)
  return await runAlone(root, () => commitToBranch(root, request))
}

export interface CommitFiles {
  cwd: string
  paths: readonly string[]
  message: string
}
/** Commits some files where they are, whatever else is staged. */
export async function commitFiles(
  request: CommitFiles,
): Promise<{ files: number; sha: string; branch: string }> {
  const { root } = await requireRepository(request.cwd)
  const { own: paths } = await findFolderChanges(root, request.paths)
  if (!paths.length) throw new GitError("None of the agents' changes are left to commit.")
  const listed = ['--pathspec-from-file=-', '--pathspec-file-nul']
  const list = { input: paths.map(path => exactPath(path)).join('\0') }
  await runGit(root, ['add', '--all', ...listed], list)
  const message = join(tmpdir(), `orvo-message-${randomUUID()}`)
  await writeFile(message, request.message)
  try {
    const options = { ...list, env: { GIT_EDITOR: 'true' }, timeoutMs: 30 * 60_000 }
    await runGit(root, ['commit', '--quiet', `--file=${message}`, '--only', ...listed], options)
  } finally {
    await rm(message, { force: true })
  }
  const sha = await requireCommit(root, 'HEAD')
  return { files: paths.length, sha, branch: (await currentBranch(root)) ?? '' }
}

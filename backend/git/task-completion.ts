import { rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { randomUUID } from 'node:crypto'
import { commitChanges } from './changes.ts'
import { publish } from './remotes.ts'
import { exactPath, findCommit, requireCommit, requireRepository } from './repository.ts'
import { GitError, runGit } from './run-git.ts'
import { readGitStatus } from './worktree-changes.ts'
import { captureState, mergeWorktree } from './worktree-merge.ts'

const MAX_PATHS = 100

export interface TaskWork {
  projectCwd: string
  /** The worktree in which the work was done; null for the project's own folder. */
  worktreePath: string | null
  /** What the agents changed in the project's own folder. */
  paths: readonly string[]
}
export interface FinishedWork {
  files: number
  commits: number
  /** The first of the changed files. */
  paths: string[]
  /** What is checked out in the project's folder. */
  targetBranch: string | null
}

async function currentBranch(cwd: string): Promise<string | null> {
  const branch = await runGit(cwd, ['symbolic-ref', '--quiet', '--short', 'HEAD'], { goodCodes: [1] })
  return branch.trim() || null
}
/** Those of the files that differ from the last commit. */
async function findChangedPaths(root: string, paths: readonly string[]): Promise<string[]> {
  const wanted = new Set(paths)
  const { entries } = await readGitStatus({ root }, 'all')
  return entries
    .filter(({ path }) => wanted.has(join(root, path)) || wanted.has(path))
    .flatMap(({ path, previousPath }) => (previousPath ? [previousPath, path] : [path]))
}

/** What there is of a task's work, and where it would go. */
export async function readTaskWork({ projectCwd, worktreePath, paths }: TaskWork): Promise<FinishedWork> {
  const targetBranch = await currentBranch(projectCwd)
  if (!worktreePath) {
    const { root } = await requireRepository(projectCwd)
    const changed = await findChangedPaths(root, paths)
    return { files: changed.length, commits: 0, paths: changed.slice(0, MAX_PATHS), targetBranch }
  }
  const [target, head, state] = await Promise.all([
    requireCommit(projectCwd, 'HEAD'),
    requireCommit(worktreePath, 'HEAD'),
    captureState(worktreePath),
  ])
  const base = (await runGit(projectCwd, ['merge-base', target, state])).trim()
  const names = await runGit(projectCwd, ['diff', '--name-only', '--no-renames', '-z', base, state])
  const files = names.split('\0').filter(Boolean)
  const commits = Number(await runGit(projectCwd, ['rev-list', '--count', head, `^${target}`]))
  // What isn't committed yet will be one more.
  const total = commits + (state === head ? 0 : 1)
  return { files: files.length, commits: total, paths: files.slice(0, MAX_PATHS), targetBranch }
}

async function commitRest(worktreePath: string, message: string): Promise<void> {
  const { entries } = await readGitStatus({ root: worktreePath }, 'normal')
  if (!entries.length) return
  await runGit(worktreePath, ['add', '--all', '--', ':/'])
  await commitChanges({ cwd: worktreePath, message, noVerify: false, autoStageAll: true })
}
/** The name itself, or with a number when another branch has it. */
async function findFreeBranch(cwd: string, name: string, commit: string): Promise<string> {
  await runGit(cwd, ['check-ref-format', `refs/heads/${name}`]).catch(() => {
    throw new GitError(`“${name}” can't be the name of a branch. Check the branch prefix in the settings.`)
  })
  for (let n = 1; ; n++) {
    const free = n === 1 ? name : `${name}-${n}`
    const known = await findCommit(cwd, `refs/heads/${free}`)
    // From an earlier try: it only moves on.
    if (!known || known === commit || (await isAncestor(cwd, known, commit))) return free
  }
}
async function isAncestor(cwd: string, one: string, other: string): Promise<boolean> {
  const base = await runGit(cwd, ['merge-base', one, other], { goodCodes: [1] })
  return base.trim() === one
}

export interface BranchWork {
  projectCwd: string
  branch: string
  message: string
  push: boolean
}
export interface MadeBranch {
  branch: string
  pushed: boolean
  /** Why it couldn't be pushed; the branch stands all the same. */
  failure: string | null
}
async function pushBranch(cwd: string, branch: string, push: boolean): Promise<MadeBranch> {
  if (!push) return { branch, pushed: false, failure: null }
  return await publish(cwd, branch).then(
    () => ({ branch, pushed: true, failure: null }),
    (error: unknown) => ({ branch, pushed: false, failure: (error as Error).message }),
  )
}

/** Gives the work of a worktree a branch that stays when the worktree goes. */
export async function branchFromWorktree(
  request: BranchWork & { worktreePath: string },
): Promise<MadeBranch> {
  const { worktreePath, projectCwd, message, push } = request
  await commitRest(worktreePath, message)
  const head = await requireCommit(worktreePath, 'HEAD')
  const branch = await findFreeBranch(projectCwd, request.branch, head)
  await runGit(projectCwd, ['update-ref', `refs/heads/${branch}`, head])
  return await pushBranch(projectCwd, branch, push)
}

export interface MigrateWork {
  projectCwd: string
  worktreePath: string
  mode: 'merge' | 'uncommittedChanges'
  message: string
}
/** Brings the work of a worktree into the project's folder. Where it doesn't fit, both stay as they are. */
export async function migrateWorktree(request: MigrateWork): Promise<{ targetBranch: string | null }> {
  const { projectCwd, worktreePath, mode, message } = request
  const targetBranch = await currentBranch(projectCwd)
  if (mode === 'merge') {
    if (!targetBranch)
      throw new GitError('No branch is checked out in the project folder. Check one out first.')
    await mergeWorktree({ projectCwd, worktreePath, targetBranch, message, autoStageAll: true })
    return { targetBranch }
  }
  const { root } = await requireRepository(projectCwd)
  const state = await captureState(worktreePath)
  const base = (await runGit(projectCwd, ['merge-base', 'HEAD', state])).trim()
  const patch = await runGit(projectCwd, ['diff', '--binary', '--full-index', '--no-renames', base, state])
  if (patch)
    await runGit(root, ['apply', '--whitespace=nowarn', '-'], { input: patch }).catch((error: unknown) => {
      throw new GitError(`The changes don't fit the files of the project folder: ${(error as Error).message}`)
    })
  return { targetBranch }
}

/** Commits some files of the project's folder to a branch of their own; nothing else there is touched. */
export async function branchFromFolder(
  request: BranchWork & { paths: readonly string[]; stays: boolean },
): Promise<MadeBranch & { files: number; targetBranch: string | null }> {
  const { root } = await requireRepository(request.projectCwd)
  const targetBranch = await currentBranch(root)
  const head = await requireCommit(root, 'HEAD')
  const paths = await findChangedPaths(root, request.paths)
  if (!paths.length) throw new GitError("None of the agents' changes are left to commit.")
  const list = { input: paths.map(path => exactPath(path)).join('\0') }
  const listed = ['--pathspec-from-file=-', '--pathspec-file-nul']
  const index = join(tmpdir(), `orvo-index-${randomUUID()}`)
  const env = { GIT_INDEX_FILE: index }
  let commit: string
  try {
    await runGit(root, ['read-tree', head], { env })
    await runGit(root, ['add', '--all', '--force', ...listed], { ...list, env })
    const tree = (await runGit(root, ['write-tree'], { env })).trim()
    commit = (await runGit(root, ['commit-tree', tree, '-p', head], { input: request.message })).trim()
  } finally {
    await rm(index, { force: true })
  }
  const branch = await findFreeBranch(root, request.branch, commit)
  await runGit(root, ['update-ref', `refs/heads/${branch}`, commit])
  if (request.stays) await runGit(root, ['symbolic-ref', 'HEAD', `refs/heads/${branch}`])
  await runGit(root, ['reset', '--quiet', ...listed], list)
  if (!request.stays) {
    // They are safe in the commit, so the folder can go back to what it was.
    const known = await runGit(root, ['ls-tree', '-r', '--name-only', '-z', head])
    const before = new Set(known.split('\0'))
    const old = paths.filter(path => before.has(path)).map(path => exactPath(path))
    if (old.length) await runGit(root, ['restore', '--worktree', ...listed], { input: old.join('\0') })
    for (const path of paths) if (!before.has(path)) await rm(join(root, path), { force: true })
  }
  const made = await pushBranch(root, branch, request.push)
  return { ...made, files: paths.length, targetBranch }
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
  const paths = await findChangedPaths(root, request.paths)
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

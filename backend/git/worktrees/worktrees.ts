import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { whenAnswering } from '../../answering-folders.ts'
import { addWorktreeFolder } from '../check-out.ts'
import { findCommit } from '../repository.ts'
import { GitError, runGit } from '../run-git.ts'

export interface Worktree {
  path: string
  branch: string | null
  /** The commit that is checked out; zeros before the first. */
  head: string
  dirty: boolean
  prunable: boolean
  /** Where the project lies in it. */
  folder: string
}

/** Branches of our own; they go with their worktree. */
export const OWN_BRANCHES = 'velmora/'

/** Reads `git worktree list --porcelain -z`. */
export function parseWorktrees(output: string): Omit<Worktree, 'dirty' | 'folder'>[] {
  return output
    .split('\0\0')
    .filter(Boolean)
    .map(entry => {
      const lines = entry.split('\0')
      const find = (name: string) => lines.find(line => line.startsWith(`${name} `))?.slice(name.length + 1)
      return {
        // Git for Windows writes C:/…, everybody else C:\…
        path: resolve(find('worktree') ?? ''),
        branch: find('branch')?.replace('refs/heads/', '') ?? null,
        head: find('HEAD') ?? '',
        prunable: lines.some(line => line === 'prunable' || line.startsWith('prunable ')),
      }
    })
}

/** All checkouts of a repository, its own first. */
export async function readWorktrees(cwd: string): Promise<ReturnType<typeof parseWorktrees>> {
  const args = ['worktree', 'list', '--porcelain']
  const output = await runGit(cwd, [...args, '-z']).catch(async (error: GitError) => {
    if (error.reason !== 'tooOld') throw error
    return (await runGit(cwd, args)).replaceAll('\n', '\0')
  })
  return parseWorktrees(output)
}

/** Null when a commit is checked out by itself. */
export async function currentBranch(cwd: string): Promise<string | null> {
  // Where a tag has the same name, git's short one is another.
  const head = await runGit(cwd, ['symbolic-ref', '--quiet', 'HEAD'], { goodCodes: [1] })
  return head.trim().replace(/^refs\/heads\//, '') || null
}

/** While a remote or a person takes their time, another branch may be checked out, for which nothing was asked. */
export async function requireStill(
  root: string,
  /** Undefined where any will do. */
  branch: string | null | undefined,
  left: string,
): Promise<void> {
  if (branch !== undefined && (await currentBranch(root)) !== branch)
    throw new GitError(`${branch ?? 'This commit'} is not checked out any more, so ${left}.`)
}

export async function isDirty({ cwd }: { cwd: string }): Promise<boolean> {
  // Some people have git leave out new files.
  return (await runGit(cwd, ['status', '--porcelain', '-z', '--untracked-files=normal'])) !== ''
}

/** The place of a project in its repository, which may be a folder below the top one. */
export async function readPrefix(cwd: string): Promise<string> {
  return (await runGit(cwd, ['rev-parse', '--show-prefix'])).replace(/\/?\r?\n$/, '')
}

export async function listWorktrees({ cwd }: { cwd: string }): Promise<Worktree[]> {
  const [[, ...linked], prefix] = await Promise.all([readWorktrees(cwd), readPrefix(cwd)])
  return await Promise.all(
    linked.map(async worktree => {
      await whenAnswering(worktree.path)
      const prunable = worktree.prunable || !existsSync(worktree.path)
      // A worktree that can't be read may hold work.
      const dirty = !prunable && (await isDirty({ cwd: worktree.path }).catch(() => true))
      return { ...worktree, prunable, dirty, folder: join(worktree.path, prefix) }
    }),
  )
}

/** Of branches into which worktrees were to be merged, those that are gone: merged themselves, say, and deleted. */
export async function findGoneTargets({
  cwd,
  targets,
}: {
  cwd: string
  targets: string[]
}): Promise<{ gone: string[]; current: string | null }> {
  const placesOf = (target: string) => [`refs/heads/${target}`, `refs/remotes/${target}`]
  const args = ['for-each-ref', '--format=%(refname)', ...targets.flatMap(placesOf)]
  const refs = new Set((await runGit(cwd, args)).split('\n'))
  const gone = targets.filter(target => !placesOf(target).some(ref => refs.has(ref)))
  return { gone, current: gone.length ? await currentBranch(cwd) : null }
}

export interface WorktreeWork {
  /** The project's folder. */
  cwd: string
  /** What the worktree has checked out. */
  headSha: string
  targetBranch: string | null
  worktreePath: string
}
/** Whether a worktree has work that neither the branch for which it was made nor the project's folder has. */
export async function hasUnmergedWork({
  cwd,
  headSha,
  targetBranch,
  worktreePath,
}: WorktreeWork): Promise<boolean> {
  if (await isDirty({ cwd: worktreePath })) return true
  const places = targetBranch ? [`^refs/heads/${targetBranch}`, `^refs/remotes/${targetBranch}`] : []
  // Most names stand for a branch here or at a remote, not both.
  const args = ['rev-list', '--max-count=1', '--ignore-missing', '--end-of-options']
  return (await runGit(cwd, [...args, headSha, '^HEAD', ...places, '--'])) !== ''
}

/** The repository was moved, and its worktrees still point to where it was. */
export async function repairWorktrees({ cwd }: { cwd: string }): Promise<void> {
  await runGit(cwd, ['worktree', 'repair'])
}

export interface AddWorktree {
  cwd: string
  /** The folder in which the worktree gets its own. */
  parent: string
  /** A plain name for folder and branch; a number is added when it is taken. */
  name: string
  /** Where its branch begins; the current commit when null. */
  start: string | null
  /** Checked out there as it is, if it exists and is free, in place of a branch of its own. */
  existing?: string
}

/** A branch can be checked out in one place at a time. */
export async function isFree(cwd: string, branch: string): Promise<boolean> {
  const refs = await runGit(cwd, ['for-each-ref', '--format=%(refname)', `refs/heads/${branch}`])
  if (!refs.split('\n').includes(`refs/heads/${branch}`)) return false
  return (await readWorktrees(cwd)).every(worktree => worktree.branch !== branch)
}

/**
 * The branch here that stands for one of a remote, named with the remote or without. It is made where only the remote has it: what
 * begins there goes back into it. Any other name stays as it is.
 */
export async function bringBranchHere({ cwd, name }: { cwd: string; name: string }): Promise<string> {
  if (await findCommit(cwd, `refs/heads/${name}`)) return name
  const places = [`refs/remotes/${name}`, `refs/remotes/*/${name}`]
  const refs = (await runGit(cwd, ['for-each-ref', '--format=%(refname)', ...places])).split('\n')
  const [theirs] = refs
    .filter(ref => ref.endsWith(`/${name}`) && !ref.endsWith('/HEAD'))
    .toSorted((one, other) => Number(other.includes('/origin/')) - Number(one.includes('/origin/')))
  if (!theirs) return name
  const [, branch = ''] = /^refs\/remotes\/[^/]+\/(.+)$/.exec(theirs) ?? []
  if (await findCommit(cwd, `refs/heads/${branch}`)) return branch
  // Another branch may be in the way of its name, such as one that is called like its folder; or others made it just now.
  await runGit(cwd, ['branch', '--track', '--', branch, theirs]).catch(() => {})
  return (await findCommit(cwd, `refs/heads/${branch}`)) ? branch : name
}

/** Makes a worktree with a branch of its own; `base` is the branch from which it comes. */
export async function addWorktree({
  cwd,
  parent,
  name,
  start,
  existing = '',
}: AddWorktree): Promise<Worktree & { base: string | null }> {
  if (start?.startsWith('-')) throw new GitError(`${start} is no branch.`)
  const begun = start && (await bringBranchHere({ cwd, name: start }))
  const known = existing && (await isFree(cwd, existing)) ? existing : null
  const wanted = known ?? start
  // A tag may have the same name.
  const isBranch = wanted !== null && (await findCommit(cwd, `refs/heads/${wanted}`)) !== null
  const from = isBranch ? `refs/heads/${wanted}` : (start ?? 'HEAD')
  const commit = await runGit(cwd, ['rev-parse', '--verify', '--quiet', `${from}^{commit}`]).catch(() => {
    throw new GitError(
      start
        ? `There is no branch ${start}.`
        : 'A worktree needs a commit to begin with. Make a first commit.',
    )
  })
  // No branch goes back into itself.
  const goesBack = begun !== known && begun
  const [prefix, base] = await Promise.all([readPrefix(cwd), goesBack || currentBranch(cwd)])
  // One that a remote still has couldn't be pushed there.
  const places = [`refs/heads/${OWN_BRANCHES}*`, `refs/remotes/*/${OWN_BRANCHES}*`]
  const refs = (await runGit(cwd, ['for-each-ref', '--format=%(refname)', ...places])).split('\n')
  const taken = new Set(refs.map(ref => ref.slice(ref.indexOf(OWN_BRANCHES))))
  let free = name
  for (let n = 2; taken.has(OWN_BRANCHES + free) || existsSync(join(parent, free)); n++) free = `${name}-${n}`
  const path = join(parent, free)
  const branch = known ?? OWN_BRANCHES + free
  await mkdir(dirname(path), { recursive: true })
  await addWorktreeFolder(
    cwd,
    path,
    known ? ['--', path, known] : ['--no-track', '-b', branch, '--', path, from],
  )
  return {
    path,
    branch,
    base,
    head: commit.trim(),
    dirty: false,
    prunable: false,
    folder: join(path, prefix),
  }
}

export async function findWorktree(cwd: string, path: string): Promise<Worktree> {
  const worktree = (await listWorktrees({ cwd })).find(known => known.path === path)
  if (!worktree) throw new GitError(`${path} is no worktree of this project.`)
  return worktree
}

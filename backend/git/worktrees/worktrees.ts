import { existsSync, mkdirSync } from 'node:fs'
import { mkdir, rmdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { getRelativePath } from '@shared/paths.ts'
import { OWN_BRANCHES, rebasePath } from '@shared/project-envs.ts'
import { isSamePlace, toRealPath } from '@system/places.ts'
import { findMovedFolder } from '../../find-moved-folder.ts'
import { findBranchHolder } from '../branch-holders.ts'
import { addWorktreeFolder } from '../check-out.ts'
import { currentBranch } from '../current-branch.ts'
import { findFollower } from '../remote-names.ts'
import { findCommit, requireRepository } from '../repository.ts'
import { GitError } from '../git-error.ts'
import { runGit } from '../run-git.ts'
import { findTakenBack } from '../taken-back.ts'
import { keepTrust } from '../trust.ts'
import { noteStart } from './own-branch.ts'
import { type ListedWorktree, readWorktrees } from './read-worktrees.ts'
import { readGitStatus } from './worktree-changes.ts'
import { worktreeFolder } from './worktree-folder.ts'

export interface Worktree extends ListedWorktree {
  dirty: boolean
  /** Submodules that have their files in the project's folder, but not in this one. */
  emptySubmodules?: string[]
  /**
   * The folder in the worktree that corresponds to the project's. It is a subfolder if the project is only a part of its
   * repository.
   */
  folder: string
}

export const isDirty = async ({ cwd }: { cwd: string }): Promise<boolean> =>
  (await readGitStatus({ root: cwd }, 'normal')).entries.length > 0

/** Returns the path of the project's folder within its repository. Empty when the project is the whole repository. */
export async function readPrefix(cwd: string): Promise<string> {
  return getRelativePath(toRealPath(cwd), (await requireRepository(cwd)).root) ?? ''
}

/** Finds submodules that still have to be fetched into a worktree. */
async function findEmptySubmodules(projectRoot: string, root: string): Promise<string[]> {
  if (!existsSync(join(root, '.gitmodules'))) return []
  const read = ['config', '--file', '.gitmodules', '-z', '--get-regexp', String.raw`^submodule\..*\.path$`]
  // Git ends with 1 if no submodule is listed, and with 3 or 128 if the file is damaged.
  const listed = (await runGit(root, read, { goodCodes: [1, 3, 128] })).split('\0').filter(Boolean)
  const hasFiles = (place: string, path: string) => existsSync(join(place, path, '.git'))
  return listed
    .map(entry => entry.slice(entry.indexOf('\n') + 1))
    .filter(path => existsSync(join(root, path)) && !hasFiles(root, path) && hasFiles(projectRoot, path))
}

type Place = Omit<Worktree, 'dirty' | 'emptySubmodules'>
/**
 * Finds all other worktrees of a project. The project's own folder may be a worktree, too. It is left out, because whatever is listed
 * can be merged and deleted.
 */
async function findOthers(cwd: string): Promise<Place[]> {
  const [[, ...linked], prefix] = await Promise.all([readWorktrees(cwd), readPrefix(cwd)])
  return linked
    .map(worktree => ({
      ...worktree,
      prunable: worktree.prunable || !existsSync(worktree.path),
      folder: join(worktree.path, prefix),
    }))
    .filter(({ folder }) => !isSamePlace(folder, cwd))
}
/** Reads all other worktrees of a project. Each costs a `git status`, which can take seconds in a large one. */
export async function listWorktrees({ cwd }: { cwd: string }): Promise<Worktree[]> {
  const { root } = await requireRepository(cwd)
  return await Promise.all(
    (await findOthers(cwd)).map(async worktree => {
      const { prunable } = worktree
      // A worktree whose status can't be read counts as changed, because it may hold work.
      const dirty = !prunable && (await isDirty({ cwd: worktree.path }).catch(() => true))
      const emptySubmodules = prunable ? [] : await findEmptySubmodules(root, worktree.path).catch(() => [])
      return { ...worktree, dirty, emptySubmodules }
    }),
  )
}

/** Returns the target branches of worktrees that no longer exist, for example because they were merged and deleted. */
export async function findGoneTargets({
  cwd,
  targets,
}: {
  cwd: string
  targets: string[]
}): Promise<{ gone: string[]; current: string | null }> {
  const placesOf = (target: string) => [
    `refs/heads/${target}`,
    `refs/remotes/${target}`,
    // The target branch of a pull request may exist only at a remote.
    `refs/remotes/*/${target}`,
  ]
  const args = ['for-each-ref', '--format=%(refname)', ...targets.flatMap(placesOf)]
  const names = (await runGit(cwd, args)).split('\n').flatMap(ref => {
    const [, kind, name = ''] = /^refs\/(heads|remotes)\/(.*)$/.exec(ref) ?? []
    return kind === 'heads' ? name : [name, name.slice(name.indexOf('/') + 1)]
  })
  const gone = targets.filter(target => !names.includes(target))
  return { gone, current: gone.length ? await currentBranch(cwd) : null }
}

/** Name of the ref that keeps the last fetched commit of a pull request. */
export const pullRefHere = (number: number): string => `refs/orvo/pull/${number}`
/** Finds the worktrees that lack fetched commits of their pull request. */
export async function findWorktreesBehind({
  worktrees,
}: {
  worktrees: { path: string; number: number }[]
}): Promise<string[]> {
  const behind = await Promise.all(
    worktrees.map(async ({ path, number }) => {
      const lacking = ['rev-list', '--count', '--max-count=1', `HEAD..${pullRefHere(number)}`]
      const count = await runGit(path, lacking, { goodCodes: [128] }).catch(() => '')
      return Number(count) > 0 ? path : []
    }),
  )
  return behind.flat()
}

/** Corrects the paths that git has recorded for worktrees, after their repository was moved. */
export async function repairWorktrees({ from, cwd }: { from: string; cwd: string }): Promise<void> {
  keepTrust(from, cwd)
  // Git finds worktrees that have stayed where they were. Of those that have moved, too, the new paths have to be given.
  const whole = findMovedFolder(from, cwd)
  const moved = (await readWorktrees(cwd)).map(({ path }) => rebasePath(path, whole.from, whole.to))
  const found = moved.filter(path => path !== cwd && existsSync(join(path, '.git')))
  await runGit(cwd, ['worktree', 'repair', '--', ...found])
}

export interface AddWorktree {
  cwd: string
  /** The folder in which the worktree's own folder is created. */
  parent: string
  /** Name for the worktree's folder and branch. If it is taken, a number is appended. */
  name: string
  /** Name of the folder in which the work has been before. Used again if it is free. */
  former?: string | undefined
  /** Names of folders that count as taken although none has them now, because records still mention their former worktrees. */
  taken?: readonly string[]
  /** Branch or commit where the new branch starts. Null for the current commit. */
  start: string | null
  /** Commit at which the new branch starts instead, if the start branch lacks a merge that is only at its remote. */
  commit?: string
  /** An existing branch to check out instead of creating one. Ignored if it doesn't exist or is checked out elsewhere. */
  existing?: string
}

/** Tells if a branch exists and can be checked out. Git allows that in only one worktree at a time. */
const isFree = async (cwd: string, branch: string): Promise<boolean> =>
  (await findCommit(cwd, `refs/heads/${branch}`)) !== null && !(await findBranchHolder(cwd, branch))

/**
 * Returns the local branch that belongs to a remote one, and creates it if there is none, so that work can be merged back into
 * it. The remote branch may be named with or without its remote. Any other name is returned as it is.
 */
export async function bringBranchHere({ cwd, name }: { cwd: string; name: string }): Promise<string> {
  if (await findCommit(cwd, `refs/heads/${name}`)) return name
  const places = [`refs/remotes/${name}`, `refs/remotes/*/${name}`]
  const refs = (await runGit(cwd, ['for-each-ref', '--format=%(refname)', ...places])).split('\n')
  const [theirs] = refs
    .filter(ref => ref.endsWith(`/${name}`) && !ref.endsWith('/HEAD'))
    .toSorted((one, other) => Number(other.includes('/origin/')) - Number(one.includes('/origin/')))
  if (!theirs) return name
  const { name: branch, isNew } = await findFollower(cwd, theirs)
  if (!isNew) return branch
  // Errors are ignored: another branch may block the name, as "a" blocks "a/b", or somebody may have created the branch at the
  // same time.
  await runGit(cwd, ['branch', '--track', '--', branch, theirs]).catch(() => {})
  return (await findCommit(cwd, `refs/heads/${branch}`)) ? branch : name
}

interface BranchStart {
  /** The upstream's last commit, if the branch could be moved forward to it without a merge. */
  newer: string | null
  /** Short name of the upstream, if both have commits of their own. */
  apartFrom: string | null
}
/**
 * Finds out where new work on a branch begins. People who lead agents may never pull, and an agent would do once more what others
 * have merged.
 */
export async function findBranchStart(cwd: string, branch: string): Promise<BranchStart> {
  const fields = ['upstream', 'upstream:short', 'upstream:track,nobracket'].map(field => `%(${field})`)
  const ref = `refs/heads/${branch}`
  const told = (await runGit(cwd, ['for-each-ref', `--format=${fields.join('%00')}`, ref])).trim().split('\0')
  const [upstream = '', name = '', track = ''] = told
  const isBehind = upstream.startsWith('refs/remotes/') && track.includes('behind')
  // Commits that the person has taken back here, after a push, aren't brought back.
  if (!isBehind || (await findTakenBack(cwd, branch))) return { newer: null, apartFrom: null }
  if (track.includes('ahead')) return { newer: null, apartFrom: name }
  return { newer: await findCommit(cwd, upstream), apartFrom: null }
}

interface NewFolder extends Worktree, Pick<BranchStart, 'apartFrom'> {
  /** The branch into which the work is to be merged back. */
  base: string | null
  /** Ending that the name got because it was taken, such as "-2". */
  number: string
}
/** Creates a worktree with a new branch. */
export async function addWorktree({
  cwd,
  parent,
  name,
  former,
  taken: remembered = [],
  start,
  commit: asked,
  existing = '',
}: AddWorktree): Promise<NewFolder> {
  if (start?.startsWith('-')) throw new GitError(`${start} is no branch.`)
  const begun = start && (await bringBranchHere({ cwd, name: start }))
  const known = existing && (await isFree(cwd, existing)) ? existing : null
  const wanted = known ?? start
  // Uses the full name of the branch, because a tag may have the same short name.
  const isBranch = wanted !== null && (await findCommit(cwd, `refs/heads/${wanted}`)) !== null
  const place = isBranch ? `refs/heads/${wanted}` : (start ?? 'HEAD')
  const here = await findCommit(cwd, place)
  if (!here)
    throw new GitError(
      start
        ? `There is no branch ${start}.`
        : 'A worktree needs a commit to begin with. Make a first commit.',
    )
  const local = isBranch ? wanted : start === null ? await currentBranch(cwd) : null
  const { newer, apartFrom } =
    local && !known && !asked ? await findBranchStart(cwd, local) : { newer: asked, apartFrom: null }
  // An existing branch that the worktree checks out can't be merged back into itself.
  const goesBack = begun !== known && begun
  const [prefix, base] = await Promise.all([readPrefix(cwd), goesBack || currentBranch(cwd)])
  // Names that exist on a remote count as taken, because a new branch with such a name couldn't be pushed.
  const places = [`refs/heads/${OWN_BRANCHES}*`, `refs/remotes/*/${OWN_BRANCHES}*`]
  const refs = (await runGit(cwd, ['for-each-ref', '--format=%(refname)', ...places])).split('\n')
  const taken = new Set(refs.map(ref => ref.slice(ref.indexOf(OWN_BRANCHES))))
  await mkdir(parent, { recursive: true })
  const others = remembered.filter(folder => folder !== former)
  const isFreeFolder = (path: string) => !existsSync(path) && !others.includes(basename(path))
  let number = ''
  const isTaken = () =>
    (!known && taken.has(OWN_BRANCHES + name + number)) ||
    !isFreeFolder(worktreeFolder(parent, name + number))
  for (let n = 2; isTaken(); n++) number = `-${n}`
  const before = former && join(parent, former)
  const path = before && !existsSync(before) ? before : worktreeFolder(parent, name + number)
  const branch = known ?? OWN_BRANCHES + name + number
  // Keeps the name, because another worktree with the same one may be created at this moment. Git accepts an empty folder.
  mkdirSync(path)
  // Scripts and agents run git in worktrees, too, where the paths of some packages are longer than Windows takes by default.
  if (process.platform === 'win32') await runGit(cwd, ['config', 'core.longpaths', 'true'])
  await addWorktreeFolder(
    cwd,
    path,
    known ? ['--', path, known] : ['--no-track', '-b', branch, '--', path, newer ?? place],
  ).catch(async (error: unknown) => {
    // Only removes the folder if it is still empty.
    await rmdir(path).catch(() => {})
    throw error
  })
  // A commit that is only at the remote was never in the local base branch, so it can't have been removed there either.
  const isOfBase = !newer || newer === (await findCommit(cwd, `refs/heads/${base}`))
  const commit = (!known && newer) || here
  if (!known) await noteStart(path, { commit, branch: isOfBase ? base : null })
  return {
    path,
    branch,
    base,
    apartFrom,
    number,
    head: commit,
    dirty: false,
    prunable: false,
    folder: join(path, prefix),
  }
}

export async function findWorktree(cwd: string, path: string): Promise<Place> {
  const worktree = (await findOthers(cwd)).find(known => isSamePlace(known.path, path))
  if (!worktree) throw new GitError(`${path} is no worktree of this project.`)
  return worktree
}

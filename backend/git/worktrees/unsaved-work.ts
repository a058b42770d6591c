import { nameFew, pluralizeCount } from '@shared/count-text.ts'
import { isOwnBranch } from '@shared/project-envs.ts'
import { lstatSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { findProgramIn } from '../../disk-space/folder-use.ts'
import { comesBack, listOnlyHere } from '../../disk-space/only-here.ts'
import { surveyFolder } from '../../disk-space/survey-folder.ts'
import { hasAutostash } from '../operation.ts'
import { requireRepository } from '../repository.ts'
import { runGit } from '../run-git.ts'
import { findArrival } from './arrival.ts'
import { readNoted } from './noted-files.ts'
import { findWorktree } from './worktrees.ts'

export interface UnsavedWork {
  uncommitted: boolean
  /** Number of commits that no branch would have after the removal, and that aren't merged into the target branch. */
  commits: number
  /** Ignored files that would be lost. A folder with many such files is listed by its own name. */
  ignored: string[]
  repositories: string[]
  program: string | null
}

/**
 * Runs git with the folders of the worktree given. Without them, git would record the new path of a moved worktree in the
 * repository.
 */
export type RunIn = (args: readonly string[], input?: string) => Promise<string>
export function runInWorktree(place: string, gitDir: string): RunIn {
  const env = { GIT_DIR: gitDir, GIT_WORK_TREE: place }
  return (args, input) => runGit(place, args, { env, ...(input !== undefined && { input }) })
}

/** Options of `git status`. They ignore changes within submodules, which are checked separately. */
const STATUS = [
  '--porcelain',
  '-z',
  '--untracked-files=all',
  '--ignored=matching',
  '--ignore-submodules=dirty',
  '--no-renames',
]

/**
 * Tells if files have changed that git was told to ignore with `--assume-unchanged` or `--skip-worktree`. The status doesn't show
 * them.
 */
async function hasHiddenChanges(place: string, run: RunIn): Promise<boolean> {
  const entries = (await run(['ls-files', '-v', '--stage', '-z'])).split('\0').flatMap(entry => {
    const [, id, path] = /^[a-zS] \d+ ([0-9a-f]+) \d\t(.*)$/s.exec(entry) ?? []
    return id && path && lstatSync(join(place, path), { throwIfNoEntry: false }) ? [{ id, path }] : []
  })
  if (!entries.length) return false
  if (entries.some(({ path }) => path.includes('\n'))) return true
  const paths = entries.map(({ path }) => `${path}\n`).join('')
  const ids = (await run(['hash-object', '--stdin-paths'], paths)).split('\n')
  return entries.some(({ id }, at) => id !== ids[at])
}

interface Commits {
  cwd: string
  branch: string | null
  head: string
  targetBranch?: string | null | undefined
}
async function countLostCommits({ cwd, branch, head, targetBranch = null }: Commits): Promise<number> {
  // The branch remains when the worktree is removed, because Orvo didn't create it. So its commits aren't lost.
  const staysReachable = branch !== null && !isOwnBranch(branch)
  if (staysReachable || /^0*$/.test(head)) return 0
  const others = [...(branch ? [`--exclude=${branch}`] : []), '--branches', '--remotes', '--tags']
  const lost = (await runGit(cwd, ['rev-list', head, '--not', ...others])).split('\n').filter(Boolean)
  if (!lost.length) return 0
  const left = new Set((await findArrival({ cwd, head, target: targetBranch })).left)
  return lost.filter(commit => left.has(commit)).length
}

/**
 * Tells if a submodule has work that isn't on its remote. Git is given the submodule's folders, because the submodule's settings
 * still name the path from before the worktree was moved.
 */
async function hasOwnWork(module: string): Promise<boolean> {
  try {
    const [, gitDir = ''] = /^gitdir: (.*)$/m.exec(readFileSync(join(module, '.git'), 'utf8')) ?? []
    const run = runInWorktree(module, resolve(module, gitDir))
    const entries = (await run(['status', ...STATUS])).split('\0').filter(Boolean)
    if (entries.some(entry => !entry.startsWith('!! ') || !comesBack(module, entry.slice(3)))) return true
    return Number(await run(['rev-list', '--count', '--all', 'HEAD', '--not', '--remotes'])) > 0
  } catch {
    return true
  }
}
/** Lists the nested repositories of a worktree, except submodules whose work is all on a remote. */
async function findRepositories(place: string, run: RunIn): Promise<string[]> {
  const found = surveyFolder(place).repositories.map(path => path.slice(place.length + 1))
  if (!found.length) return []
  const listed = (await run(['ls-files', '--stage', '-z'])).split('\0')
  const modules = new Set(listed.flatMap(entry => /^160000 [^\t]*\t(.*)$/s.exec(entry)?.[1] ?? []))
  const hasOwn = async (path: string) => !modules.has(path) || (await hasOwnWork(join(place, path)))
  const own = await Promise.all(found.map(hasOwn))
  return found.filter((_, at) => own[at])
}

/** Programs that end within this time don't count as work, such as git called by a shell's prompt. */
const LOOK_MS = 300
async function findWorker(place: string): Promise<string | null> {
  if (!findProgramIn(place)) return null
  await setTimeout(LOOK_MS)
  return findProgramIn(place)
}

export interface Checkout {
  /** Current folder of the worktree's files. It was renamed if the removal has begun. */
  place: string
  gitDir: string
  branch: string | null
  /** The project's own checkout. Ignored files that are the same there aren't lost. */
  projectRoot: string
  targetBranch?: string | null
}
export async function readUnsavedWork({
  place,
  gitDir,
  branch,
  projectRoot,
  targetBranch,
}: Checkout): Promise<UnsavedWork> {
  const run = runInWorktree(place, gitDir)
  const [status, isHiding, isPutAside, commits, repositories, program] = await Promise.all([
    run(['status', ...STATUS]),
    hasHiddenChanges(place, run),
    hasAutostash(gitDir),
    run(['rev-parse', '--revs-only', 'HEAD']).then(head =>
      countLostCommits({ cwd: projectRoot, branch, head: head.trim(), targetBranch }),
    ),
    findRepositories(place, run),
    findWorker(place),
  ])
  const first = readNoted({ gitDir, root: place }, 'orvo-first-files')
  const entries = status.split('\0').filter(entry => entry && !first.has(entry.slice(3)))
  const ignored = entries.filter(entry => entry.startsWith('!! ')).map(entry => entry.slice(3))
  return {
    uncommitted: ignored.length < entries.length || isHiding || isPutAside,
    commits,
    ignored: listOnlyHere({ place, gitDir, projectRoot }, ignored),
    repositories,
    program,
  }
}

export interface WorktreePlace {
  cwd: string
  path: string
  targetBranch?: string | null
}
export async function findUnsavedWork({ cwd, path, targetBranch }: WorktreePlace): Promise<UnsavedWork> {
  const repositories = Promise.all([requireRepository(cwd), requireRepository(path)])
  repositories.catch(() => {})
  const worktree = await findWorktree(cwd, path)
  if (worktree.prunable) {
    const commits = await countLostCommits({ ...worktree, cwd, targetBranch })
    return { uncommitted: false, commits, ignored: [], repositories: [], program: null }
  }
  const [{ root }, { gitDir }] = await repositories
  const { branch } = worktree
  return await readUnsavedWork({ place: path, gitDir, branch, projectRoot: root, targetBranch })
}

/** Describes the unsaved work in phrases that can follow "It holds". */
export function describeUnsavedWork(work: UnsavedWork): string[] {
  const { uncommitted, commits, ignored, repositories } = work
  const name = (found: string[], why: string) => found.length > 0 && `${nameFew(found)}, ${why}`
  return [
    uncommitted && 'uncommitted changes',
    commits && `${pluralizeCount(commits, 'commit')} that no other branch has`,
    name(ignored, 'which git ignores'),
    name(repositories, 'a repository of its own'),
  ].filter(text => typeof text === 'string' && text !== '') as string[]
}

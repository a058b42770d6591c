import { nameFew, pluralizeCount } from '@shared/count-text.ts'
import { fileNameOf } from '@shared/paths.ts'
import { isOwnBranch } from '@shared/project-envs.ts'
import { isDeviceName } from '@system/places.ts'
import { lstatSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { findProgramIn } from '../../folders/folder-use.ts'
import { listOnlyHere } from './only-here.ts'
import { surveyFolder } from '../../folders/survey-folder.ts'
import { hasAutostash } from '../operation.ts'
import { requireRepository } from '../repository.ts'
import { GitError } from '../git-error.ts'
import { runGit } from '../run-git.ts'
import { findArrival } from './arrival.ts'
import { listPartlyStored } from './filtered-files.ts'
import { readNoted } from './noted-files.ts'
import {
  listLeftCommits,
  listOwnCommits,
  listOwnTips,
  listSubmodules,
  type RunIn,
  runInWorktree,
  listStatus,
  type Submodule,
} from './submodule-work.ts'
import { findEntry } from './worktree-entry.ts'
import { findWorktree } from './worktrees.ts'

export interface UnsavedWork {
  uncommitted: boolean
  /** Number of commits that no branch would have after the removal, and that aren't merged into the target branch. */
  commits: number
  /** Ignored files that would be lost. A folder with many such files is listed by its own name. */
  ignored: string[]
  /** Committed files of which git has only a part, for example notebooks without their outputs. */
  filtered: string[]
  repositories: string[]
  /** For each submodule with work of its own: whether files have changed, which are new, and how many commits are only there. */
  submodules: { path: string; uncommitted: boolean; added: string[]; commits: number }[]
  program: string | null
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

const toSubmoduleWork = (left: { path: string; commits: number }) => ({
  uncommitted: false,
  added: [] as string[],
  ...left,
})
/** Finds the work in a submodule that would be lost with the worktree, and its ignored files. */
async function readSubmodule(
  submodule: Submodule,
  present: readonly Submodule[],
  projectRoot: string,
): Promise<Pick<UnsavedWork, 'ignored' | 'submodules'>> {
  const { gitDir, path, place, run } = submodule
  const [status, own] = await Promise.all([
    run(['status', ...STATUS]),
    listOwnTips(run).then(tips => listOwnCommits(submodule, tips, projectRoot)),
  ])
  const entries = listStatus(status, present, `${path}/`)
  const list = (mark: string) => entries.flatMap(entry => (entry.startsWith(mark) ? entry.slice(3) : []))
  const [ignored, added] = [list('!! '), list('?? ')]
  const uncommitted = ignored.length + added.length < entries.length
  const onlyHere = listOnlyHere({ place, gitDir, projectRoot: join(projectRoot, path) }, ignored)
  return {
    ignored: onlyHere.map(name => `${path}/${name}`),
    submodules:
      uncommitted || added.length || own.length ? [{ path, uncommitted, added, commits: own.length }] : [],
  }
}
interface NestedWork extends Pick<UnsavedWork, 'ignored' | 'repositories' | 'submodules'> {
  present: readonly Submodule[]
}
/** Finds the work in all repositories within a worktree. What isn't a submodule, or can't be read, counts as a whole. */
async function readNested(
  { gitDir, place, projectRoot }: Pick<WorktreeFiles, 'gitDir' | 'place' | 'projectRoot'>,
  run: RunIn,
): Promise<NestedWork> {
  const others = new Set(surveyFolder(place).repositories.map(path => path.slice(place.length + 1)))
  const present = others.size ? await listSubmodules(place, run) : []
  const left = await listLeftCommits(gitDir, projectRoot, present)
  const found = { ignored: [] as string[], submodules: left.map(toSubmoduleWork) }
  for (const submodule of present) {
    const work = await readSubmodule(submodule, present, projectRoot).catch(() => null)
    if (!work) continue
    others.delete(submodule.path)
    found.ignored.push(...work.ignored)
    found.submodules.push(...work.submodules)
  }
  return { ...found, present, repositories: [...others] }
}

/** Programs that end within this time don't count as work, such as git called by a shell's prompt. */
const LOOK_MS = 300
async function findWorker(place: string): Promise<string | null> {
  if (!findProgramIn(place)) return null
  await setTimeout(LOOK_MS)
  return findProgramIn(place)
}

export interface WorktreeFiles {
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
}: WorktreeFiles): Promise<UnsavedWork> {
  const run = runInWorktree(place, gitDir)
  const [status, filtered, isHiding, isPutAside, commits, nested, program] = await Promise.all([
    run(['status', ...STATUS]),
    listPartlyStored(place, run),
    hasHiddenChanges(place, run),
    hasAutostash(gitDir),
    run(['rev-parse', '--revs-only', 'HEAD']).then(head =>
      countLostCommits({ cwd: projectRoot, branch, head: head.trim(), targetBranch }),
    ),
    readNested({ gitDir, place, projectRoot }, run),
    findWorker(place),
  ])
  const first = readNoted({ gitDir, root: place }, 'firstFiles')
  const others = new Set(nested.repositories.map(path => `?? ${path}/`))
  const entries = listStatus(status, nested.present).filter(
    entry =>
      !first.has(entry.slice(3)) &&
      !others.has(entry) &&
      !(entry.startsWith('?? ') && isDeviceName(fileNameOf(entry.slice(3)))),
  )
  const ignored = entries.filter(entry => entry.startsWith('!! ')).map(entry => entry.slice(3))
  return {
    repositories: nested.repositories,
    submodules: nested.submodules,
    uncommitted: ignored.length < entries.length || isHiding || isPutAside,
    commits,
    ignored: [...listOnlyHere({ place, gitDir, projectRoot }, ignored), ...nested.ignored],
    filtered: listOnlyHere({ place, gitDir, projectRoot }, filtered),
    program,
  }
}

export interface WorktreePlace {
  cwd: string
  path: string
  targetBranch?: string | null
}
/**
 * Throws if a worktree's folder is there, but closed to this person. Git takes it for missing then, and a colleague who shares the
 * repository would lose the worktree.
 */
export function requireMissing(path: string): void {
  try {
    lstatSync(path, { throwIfNoEntry: false })
  } catch (error) {
    // A file has taken the place of a folder above.
    if ((error as NodeJS.ErrnoException).code === 'ENOTDIR') return
    throw new GitError(`${path} is closed to you. Only the user to whom it belongs can delete this worktree.`)
  }
}

export async function findUnsavedWork({ cwd, path, targetBranch }: WorktreePlace): Promise<UnsavedWork> {
  const repositories = Promise.all([requireRepository(cwd), requireRepository(path)])
  repositories.catch(() => {})
  const worktree = await findWorktree(cwd, path)
  if (worktree.prunable) {
    requireMissing(path)
    const commits = await countLostCommits({ ...worktree, cwd, targetBranch })
    const { commonDir, root } = await requireRepository(cwd)
    const entry = findEntry(commonDir, path)
    const submodules = entry ? (await listLeftCommits(entry, root)).map(toSubmoduleWork) : []
    return {
      uncommitted: false,
      commits,
      ignored: [],
      filtered: [],
      repositories: [],
      submodules,
      program: null,
    }
  }
  const [{ root }, { gitDir }] = await repositories
  const { branch } = worktree
  return await readUnsavedWork({ place: path, gitDir, branch, projectRoot: root, targetBranch })
}

/** Describes the unsaved work in phrases that can follow "It holds". */
export function describeUnsavedWork(work: UnsavedWork): string[] {
  const { uncommitted, commits, ignored, filtered, repositories, submodules } = work
  const describeSubmodule = ({
    path,
    uncommitted: isChanged,
    added,
    commits: own,
  }: (typeof submodules)[number]) => [
    isChanged && `uncommitted changes in the submodule ${path}`,
    added.length > 0 && `new files in the submodule ${path} (${nameFew(added)})`,
    own &&
      `${pluralizeCount(own, 'commit')} of the submodule ${path} that ${own > 1 ? 'exist' : 'exists'} nowhere else`,
  ]
  const name = (found: string[], why: string) => found.length > 0 && `${nameFew(found)}, ${why}`
  return [
    uncommitted && 'uncommitted changes',
    commits && `${pluralizeCount(commits, 'commit')} that no other branch has`,
    ...submodules.flatMap(describeSubmodule),
    name(ignored, 'which git ignores'),
    name(filtered, 'of which git stores only a part'),
    name(repositories, 'a repository of its own'),
  ].filter(text => typeof text === 'string' && text !== '') as string[]
}

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { nameFew, pluralizeCount } from '@shared/count-text.ts'
import type { Failure } from '@shared/errors.ts'
import { quoteShellWord } from '@shared/terminals/blocks/prompt-submission.ts'
import { readEntriesSync } from '@system/files.ts'
import { findGitDir } from '../branch-of-folder.ts'
import { currentBranch } from '../current-branch.ts'
import { findFreeBranch } from '../branch-names.ts'
import { runFetch, WITHOUT_QUESTIONS } from '../remote-names.ts'
import { exactPath, findCommits, requireRepository } from '../repository.ts'
import { GitError } from '../git-error.ts'
import { runGit } from '../run-git.ts'
import { describeChangedInside } from '../submodules.ts'

/**
 * Runs git with the folders of a checkout given. Without them, git would record the new path of a moved worktree in the repository,
 * and look for a submodule's files at the path from before the move.
 */
export type RunIn = (args: readonly string[], input?: string) => Promise<string>
export function runInWorktree(place: string, gitDir: string): RunIn {
  const env = { GIT_DIR: gitDir, GIT_WORK_TREE: place }
  return (args, input) => runGit(place, args, { env, ...(input !== undefined && { input }) })
}

export interface Submodule {
  /** Path within the outermost checkout. */
  path: string
  place: string
  gitDir: string
  run: RunIn
  /** Commit that the index of the repository around the submodule names. */
  commit: string
  /** The commit that is checked out. */
  head: string
  /**
   * True if the submodule only has to be updated, because the repository around it has moved on. Its state is no work then, though
   * git calls it modified.
   */
  isBehind: boolean
}
const splitLines = (text: string) => text.split('\n').filter(Boolean)
/**
 * Tells if a submodule stayed at its commit when the repository around it was moved to another. If somebody has set it back instead,
 * that is work, and no commit holds it.
 */
async function hasStayed(outer: RunIn, path: string, head: string): Promise<boolean> {
  const log = ['log', '--walk-reflogs', '--no-show-signature', '--format=%T', 'HEAD', '--']
  const trees = splitLines(await outer(log))
  const moves = trees.slice(1).map((tree, at) => `${tree} ${trees[at]}\n`)
  const list = ['diff-tree', '--stdin', '-r', '--no-abbrev', '--', exactPath(path)]
  return (await outer(list, moves.join(''))).includes(`:160000 160000 ${head} `)
}
async function readSubmodule(
  outer: RunIn,
  { path, place, commit }: Pick<Submodule, 'path' | 'place' | 'commit'>,
): Promise<Submodule> {
  const gitDir = findGitDir(place)
  if (!gitDir) throw new GitError(`The submodule ${path} has lost its repository.`)
  const run = runInWorktree(place, gitDir)
  const head = (await run(['rev-parse', 'HEAD'])).trim()
  const isBehind = head !== commit && (await hasStayed(outer, path, head))
  return { path, place, gitDir, run, commit, head, isBehind }
}
/** Lists the submodules whose files are in a checkout, also those of other submodules. Those that can't be read are left out. */
export async function listSubmodules(place: string, run: RunIn): Promise<Submodule[]> {
  const found: Submodule[] = []
  for (const entry of (await run(['ls-files', '--stage', '-z'])).split('\0')) {
    // In a conflict, git lists a submodule up to three times. The second entry is this checkout's.
    const [, commit = '', path = ''] = /^160000 ([0-9a-f]+) [02]\t(.*)$/s.exec(entry) ?? []
    const inside = join(place, path)
    if (!path || !existsSync(join(inside, '.git'))) continue
    const module = await readSubmodule(run, { path, place: inside, commit }).catch(() => null)
    if (!module) continue
    const inner = await listSubmodules(inside, module.run)
    found.push(module, ...inner.map(other => ({ ...other, path: `${path}/${other.path}` })))
  }
  return found
}
/** Splits git's short status of a repository into its entries, without submodules that only have to be updated. */
export function listStatus(status: string, submodules: readonly Submodule[], within = ''): string[] {
  const behind = new Set(submodules.flatMap(({ isBehind, path }) => (isBehind ? path : [])))
  return status
    .split('\0')
    .filter(entry => entry && !(entry[1] === 'M' && behind.has(within + entry.slice(3))))
}

/**
 * Returns arguments by which `git rev-list` lists the commits that may have been made in a submodule. Others came with its clone, also
 * if no branch of the remote has them: those of some tags, and in a shallow clone the one that was checked out first. Git's log names
 * each commit that was checked out or made there, so it tells them apart.
 */
export async function listOwnTips(run: RunIn): Promise<string[]> {
  const log = ['log', '--walk-reflogs', '--no-show-signature', '--format=%H %gs', 'HEAD', '--']
  const logged = splitLines(await run(log)).map(entry => entry.split(' '))
  const [first, next] = logged.toReversed()
  // Git deletes old entries of the log after some months.
  if (first?.[1] !== 'clone:') return ['--all', 'HEAD']
  const known = new Set(logged.map(([id]) => id))
  const tagged = splitLines(await run(['rev-list', '--no-walk', '--tags'])).filter(id => known.has(id))
  const cloned = next?.[1] === 'checkout:' ? [`^${next[0]}`] : []
  return ['--exclude=refs/tags/*', '--all', 'HEAD', ...tagged, ...cloned]
}
/**
 * Lists the commits of a worktree's submodule that would be lost with the worktree. Each worktree has a repository of its own for a
 * submodule, so its commits exist elsewhere only if they were pushed, or fetched into the project's copy of the submodule.
 */
export async function listOwnCommits(
  { path, run }: Pick<Submodule, 'path' | 'run'>,
  tips: readonly string[],
  projectRoot: string,
): Promise<string[]> {
  const own = splitLines(
    await run(['rev-list', '--topo-order', '--ignore-missing', ...tips, '--not', '--remotes']),
  )
  const copy = join(projectRoot, path)
  const known = own.length && existsSync(copy) ? await findCommits(copy, own) : []
  if (!known.length) return own
  // Git deletes commits that no branch has after some weeks.
  const held = ['rev-list', '--stdin', '--not', '--all', 'HEAD']
  const loose = new Set(splitLines(await runGit(copy, held, { input: known.join('\n') })))
  const kept = new Set(known.filter(commit => !loose.has(commit)))
  return own.filter(commit => !kept.has(commit))
}

/**
 * Finds git's folders of all submodules that a checkout has had. They stay when the submodule's files are removed, or those of the
 * whole worktree.
 */
function* findModules(folder: string, outer = ''): Generator<{ name: string; gitDir: string }> {
  const entries = existsSync(folder) ? readEntriesSync(folder) : []
  for (const entry of entries.filter(found => found.isDirectory())) {
    const [gitDir, name] = [join(folder, entry.name), `${outer}${entry.name}`]
    const isModule = existsSync(join(gitDir, 'HEAD'))
    if (isModule) yield { name, gitDir }
    // The name of a submodule may contain slashes.
    yield* findModules(isModule ? join(gitDir, 'modules') : gitDir, `${name}/`)
  }
}
/** Lists the submodules whose files are gone already, but whose commits are only there. */
export async function listLeftCommits(
  worktreeGitDir: string,
  projectRoot: string,
  present: readonly Submodule[] = [],
): Promise<{ path: string; commits: number }[]> {
  const known = new Set(present.map(({ gitDir }) => gitDir))
  const left: { path: string; commits: number }[] = []
  for (const { name, gitDir } of findModules(join(worktreeGitDir, 'modules'))) {
    if (known.has(gitDir)) continue
    const module = { path: name, run: runInWorktree(gitDir, gitDir) }
    const commits = await listOwnCommits(module, await listOwnTips(module.run), projectRoot)
    if (commits.length) left.push({ path: name, commits: commits.length })
  }
  return left
}

const TRACKED = ['--no-renames', '--untracked-files=no']
/** Lists the submodules with changed files. Untracked files don't count, because a build may have left them there. */
async function findChangedInside(root: string, submodules: readonly Submodule[]): Promise<string[]> {
  // The outer repository's status leaves out submodules whose changes the person has told git to ignore.
  const listed = await runGit(root, ['status', '--porcelain=v2', '-z', ...TRACKED])
  const marked = listed.split('\0').flatMap(entry => /^1 .. S.M. (?:\S+ ){5}(.*)$/s.exec(entry)?.[1] ?? [])
  const changed: string[] = []
  for (const { path, run } of submodules) {
    if (!marked.some(outer => `${path}/`.startsWith(`${outer}/`))) continue
    const status = await run(['status', '--porcelain', '-z', '--ignore-submodules=dirty', ...TRACKED])
    if (listStatus(status, submodules, `${path}/`).length) changed.push(path)
  }
  return changed
}

/** For a look at a remote while the person waits. One that doesn't answer counts as unable to tell. */
const ASK_REMOTE = { timeoutMs: 15_000, env: WITHOUT_QUESTIONS }
/**
 * Notes that a commit was pushed, as git does in a whole clone. In a shallow one, it keeps no track of most branches, and the commit
 * would seem to be only here.
 */
async function notePushed({ place, run }: Submodule, commit: string): Promise<boolean> {
  const tracked = await run(['config', '--get-all', 'remote.origin.fetch']).catch(() => '*')
  if (tracked.includes('*')) return false
  const listed = await runGit(place, ['ls-remote', '--heads', 'origin'], ASK_REMOTE).catch(() => '')
  const found = listed.split('\n').find(line => line.startsWith(`${commit}\t`))
  if (!found) return false
  await run(['update-ref', found.replace(/^.*\trefs\/heads\//, 'refs/remotes/origin/'), commit])
  return true
}

interface OwnCommits extends Pick<Submodule, 'path' | 'gitDir'> {
  count: number
  /** Id of the last commit. */
  tip: string
  /** Short id and subject of the last one. */
  last: string
  /** The project's own copy of the submodule. Null if its files aren't there. */
  copy: string | null
}
interface MergedFrom {
  worktreePath: string
  /** The branch or commit into which the worktree is merged. */
  target: string
  projectCwd: string
}
/** Finds the submodules whose commits a merge would name, though only the worktree has them. */
async function findUnshared(
  submodules: readonly Submodule[],
  { projectCwd, target, worktreePath: root }: MergedFrom,
): Promise<OwnCommits[]> {
  const { root: projectRoot } = await requireRepository(projectCwd)
  const base = (await runGit(root, ['merge-base', target, 'HEAD'], { goodCodes: [1] })).trim() || target
  const unshared: OwnCommits[] = []
  /** Paths of submodules that are still at the commit at which the work began. */
  const unchanged: string[] = []
  for (const submodule of submodules) {
    const { commit, gitDir, head, path, run } = submodule
    const read = ['rev-parse', '--verify', '--quiet', `${base}:${path}`]
    const before = (await runGit(root, read, { goodCodes: [1, 128] })).trim()
    const isWithin = unchanged.some(outer => path.startsWith(`${outer}/`))
    if (isWithin || (head === before && commit === before)) {
      unchanged.push(path)
      continue
    }
    const own = await listOwnCommits(submodule, [head, commit], projectRoot)
    const [tip] = own
    if (!tip || (await notePushed(submodule, tip))) continue
    const last = (await run(['log', '-1', '--no-show-signature', '--format=%h “%s”', tip])).trim()
    const copy = join(projectRoot, path)
    const hasCopy = existsSync(join(copy, '.git'))
    unshared.push({ path, gitDir, count: own.length, tip, last, copy: hasCopy ? copy : null })
  }
  return unshared
}
async function listIn(root: string): Promise<Submodule[]> {
  const { gitDir } = await requireRepository(root)
  return await listSubmodules(root, runInWorktree(root, gitDir))
}

/**
 * Fetches the commits of a worktree's submodules into the project's copies of these. A merge only names such commits, and they would be
 * lost with the worktree.
 */
export async function bringSubmoduleWork(merged: MergedFrom): Promise<void> {
  const submodules = await listIn(merged.worktreePath)
  if (!submodules.length) return
  const branch = (await currentBranch(merged.worktreePath)) ?? 'work'
  for (const { copy, gitDir, tip } of await findUnshared(submodules, merged)) {
    if (!copy) continue
    const fetch = (name: string) => runFetch(copy, ['--no-tags', '--', gitDir, `${tip}:refs/heads/${name}`])
    // If the copy has a branch of this name with other commits, that one stays as it is.
    await fetch(branch).catch(async () => fetch(await findFreeBranch(copy, branch)))
  }
}

/** Explains why a merge would lack work that was done in the submodules of a worktree. Null if it lacks none. */
export async function findMissingInSubmodules(merged: MergedFrom): Promise<Failure | null> {
  const { worktreePath: root } = merged
  const submodules = await listIn(root)
  if (!submodules.length) return null
  const changed = await findChangedInside(root, submodules)
  if (changed.length) return { message: describeChangedInside(changed), reason: 'needsTerminal' }
  const unshared = (await findUnshared(submodules, merged)).filter(({ copy }) => !copy)
  if (!unshared.length) return null
  const branch = (await currentBranch(root)) ?? 'work'
  const only = unshared.map(
    ({ count, last, path }) =>
      `${count > 1 ? `${pluralizeCount(count, 'commit')} up to ` : ''}${last} in ${path}`,
  )
  // Commits of an inner submodule are pushed before those that name them.
  const pushes = unshared
    .toReversed()
    .map(({ path, tip }) =>
      ['git', '-C', path, 'push', 'origin', `${tip.slice(0, 10)}:refs/heads/${branch}`]
        .map(quoteShellWord)
        .join(' '),
    )
  return {
    message: `Only this worktree has ${nameFew(only)}, and the project has no copy of the submodule that could keep it. Push it first, in the worktree: ${pushes.join(' && ')}`,
    reason: 'needsTerminal',
  }
}

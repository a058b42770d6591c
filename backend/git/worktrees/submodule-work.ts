import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { nameFew, pluralizeCount } from '@shared/count-text.ts'
import type { Failure } from '@shared/errors.ts'
import { quoteShellWord } from '@shared/terminals/blocks/prompt-submission.ts'
import { findGitDir } from '../branch-of-folder.ts'
import { currentBranch } from '../current-branch.ts'
import { findCommits, requireRepository } from '../repository.ts'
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
}
/** Lists the submodules whose files are in a checkout, also those of other submodules. */
export async function listSubmodules(place: string, run: RunIn): Promise<Submodule[]> {
  const found: Submodule[] = []
  for (const entry of (await run(['ls-files', '--stage', '-z'])).split('\0')) {
    // In a conflict, git lists a submodule up to three times. The second entry is this checkout's.
    const [, commit = '', path = ''] = /^160000 ([0-9a-f]+) [02]\t(.*)$/s.exec(entry) ?? []
    const inside = join(place, path)
    const gitDir = path && existsSync(join(inside, '.git')) ? findGitDir(inside) : null
    if (!gitDir) continue
    const module = { path, place: inside, gitDir, run: runInWorktree(inside, gitDir), commit }
    const inner = await listSubmodules(inside, module.run)
    found.push(module, ...inner.map(other => ({ ...other, path: `${path}/${other.path}` })))
  }
  return found
}

const splitLines = (text: string) => text.split('\n').filter(Boolean)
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
  const entries = existsSync(folder) ? readdirSync(folder, { withFileTypes: true }) : []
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
    const commits = await listOwnCommits(module, ['--all', 'HEAD'], projectRoot)
    if (commits.length) left.push({ path: name, commits: commits.length })
  }
  return left
}

/**
 * Explains why a merge would lack work that was done in the submodules of a worktree. Null if it lacks none. The merge only names
 * the submodules' commits. If no one else has these, nobody could check out what was merged.
 */
export async function findMissingInSubmodules(
  worktreePath: string,
  target: string,
  projectCwd: string,
): Promise<Failure | null> {
  const { gitDir, root } = await requireRepository(worktreePath)
  const submodules = await listSubmodules(root, runInWorktree(root, gitDir))
  if (!submodules.length) return null
  const { root: projectRoot } = await requireRepository(projectCwd)
  // Git decides what has changed, because the person may have told it to ignore what builds write in a submodule.
  const status = ['status', '--porcelain=v2', '-z', '--no-renames', '--untracked-files=no']
  const listed = await runGit(root, status)
  const changed = listed.split('\0').flatMap(entry => /^1 .. S.M. (?:\S+ ){5}(.*)$/s.exec(entry)?.[1] ?? [])
  if (changed.length) return { message: describeChangedInside(changed), reason: 'needsTerminal' }
  const base = (await runGit(root, ['merge-base', target, 'HEAD'], { goodCodes: [1] })).trim() || target
  const only: string[] = []
  const pushes: string[] = []
  const copies: string[] = []
  const branch = (await currentBranch(root)) ?? 'work'
  /** Paths of submodules that are still at the commit at which the work began. */
  const unchanged: string[] = []
  for (const module of submodules) {
    const { commit, path, run } = module
    const head = (await run(['rev-parse', 'HEAD'])).trim()
    const before = await runGit(root, ['rev-parse', '--verify', '--quiet', `${base}:${path}`], {
      goodCodes: [1, 128],
    })
    const isWithin = unchanged.some(outer => path.startsWith(`${outer}/`))
    if (isWithin || [head, commit].every(id => id === before.trim())) {
      unchanged.push(path)
      continue
    }
    const own = await listOwnCommits(module, [head, commit], projectRoot)
    if (!own.length) continue
    const last = (await run(['log', '-1', '--no-show-signature', '--format=%h “%s”', own[0]!])).trim()
    const [id = ''] = last.split(' ')
    only.push(`${own.length > 1 ? `${pluralizeCount(own.length, 'commit')} up to ` : ''}${last} in ${path}`)
    const words = ['git', '-C', path, 'push', 'origin', `${id}:refs/heads/${branch}`]
    // Commits of an inner submodule are pushed before those that name them.
    pushes.unshift(words.map(quoteShellWord).join(' '))
    const copy = join(projectRoot, path)
    if (existsSync(join(copy, '.git'))) copies.push(quoteShellWord(copy))
  }
  if (!only.length) return null
  // Many people may not push to a library of others.
  const orHere = copies.length
    ? `. To keep it on this computer, push to ${nameFew(copies)} instead of origin`
    : ''
  return {
    message: `Only this worktree has ${nameFew(only)}. After a merge, nobody else could fetch that. Push it first, in the worktree: ${pushes.join(' && ')}${orHere}`,
    reason: 'needsTerminal',
  }
}

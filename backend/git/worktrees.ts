import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { GitError, runGit } from './run-git.ts'

export interface Worktree {
  path: string
  branch: string | null
  dirty: boolean
  prunable: boolean
}

/** Branches of our own; they go with their worktree. */
export const OWN_BRANCHES = 'velmora/'

/** Reads `git worktree list --porcelain -z`; the first entry is the repository's own checkout. */
export function parseWorktrees(output: string): Omit<Worktree, 'dirty'>[] {
  return output
    .split('\0\0')
    .filter(Boolean)
    .map(entry => {
      const lines = entry.split('\0')
      const find = (name: string) => lines.find(line => line.startsWith(`${name} `))?.slice(name.length + 1)
      return {
        path: find('worktree') ?? '',
        branch: find('branch')?.replace('refs/heads/', '') ?? null,
        prunable: lines.some(line => line === 'prunable' || line.startsWith('prunable ')),
      }
    })
}

export async function isDirty({ cwd }: { cwd: string }): Promise<boolean> {
  return (await runGit(cwd, ['status', '--porcelain', '-z'])) !== ''
}

export async function listWorktrees({ cwd }: { cwd: string }): Promise<Worktree[]> {
  const [, ...linked] = parseWorktrees(await runGit(cwd, ['worktree', 'list', '--porcelain', '-z']))
  return await Promise.all(
    linked.map(async worktree => {
      const prunable = worktree.prunable || !existsSync(worktree.path)
      // A worktree that can't be read may hold work.
      const dirty = !prunable && (await isDirty({ cwd: worktree.path }).catch(() => true))
      return { ...worktree, prunable, dirty }
    }),
  )
}

export interface AddWorktree {
  cwd: string
  /** The folder in which the worktree gets its own. */
  parent: string
  /** A plain name for folder and branch; a number is added when it is taken. */
  name: string
  /** Where its branch begins; the current commit when null. */
  start: string | null
}

/** Makes a worktree with a branch of its own; `folder` is where the project lies in it. */
export async function addWorktree({
  cwd,
  parent,
  name,
  start,
}: AddWorktree): Promise<Worktree & { folder: string }> {
  if (start?.startsWith('-')) throw new GitError(`${start} is no branch.`)
  const base = start ?? 'HEAD'
  await runGit(cwd, ['rev-parse', '--verify', '--quiet', `${base}^{commit}`]).catch(() => {
    throw new GitError(
      start
        ? `There is no branch ${start}.`
        : 'A worktree needs a commit to begin with. Make a first commit.',
    )
  })
  const prefix = (await runGit(cwd, ['rev-parse', '--show-prefix'])).trim()
  const taken = new Set(
    (await runGit(cwd, ['for-each-ref', '--format=%(refname:short)', `refs/heads/${OWN_BRANCHES}`])).split(
      '\n',
    ),
  )
  let free = name
  for (let n = 2; taken.has(OWN_BRANCHES + free) || existsSync(join(parent, free)); n++) free = `${name}-${n}`
  const path = join(parent, free)
  const branch = OWN_BRANCHES + free
  await mkdir(dirname(path), { recursive: true })
  await runGit(cwd, ['worktree', 'add', '--no-track', '-b', branch, '--', path, base], 600_000)
  return { path, branch, dirty: false, prunable: false, folder: join(path, prefix) }
}

/** Removes a worktree with all that is in it, and its branch when that is ours. */
export async function removeWorktree({ cwd, path }: { cwd: string; path: string }): Promise<Worktree[]> {
  const worktree = (await listWorktrees({ cwd })).find(known => known.path === path)
  if (!worktree) throw new GitError(`${path} is no worktree of this project.`)
  if (worktree.prunable) await runGit(cwd, ['worktree', 'prune'])
  else await runGit(cwd, ['worktree', 'remove', '--force', '--', path])
  if (worktree.branch?.startsWith(OWN_BRANCHES)) await runGit(cwd, ['branch', '-D', '--', worktree.branch])
  return await listWorktrees({ cwd })
}

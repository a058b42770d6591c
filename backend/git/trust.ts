import { createHash } from 'node:crypto'
import { existsSync, lstatSync, mkdirSync, realpathSync, statSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { isPathInside } from '@shared/paths.ts'
import { dataFolder } from '../data-folder.ts'
import { findGitDir, followFile } from './branch-of-folder.ts'

/** A `.git` and the folder to which it leads. They differ if `.git` is a file or a link, as in worktrees and submodules. */
interface Checkout {
  link: string
  gitDir: string
}

const resolveLinks = (path: string) => (existsSync(path) ? realpathSync.native(path) : path)

/**
 * Tells if git looks no further than this `.git`. It passes over a folder without HEAD: some agents leave empty ones behind, where
 * they have kept their commands from writing.
 */
function endsSearch(link: string): boolean {
  if (!existsSync(link)) return false
  try {
    return (
      !statSync(link).isDirectory() || lstatSync(join(link, 'HEAD'), { throwIfNoEntry: false }) !== undefined
    )
  } catch {
    return true // What can't be read isn't trusted.
  }
}
/** Finds the `.git` that git would use in a folder. Doesn't start git, because that isn't safe yet. */
export function findCheckout(folder: string): Checkout | null {
  const link = join(folder, '.git')
  const above = dirname(folder)
  if (!endsSearch(link)) return above === folder ? null : findCheckout(above)
  // A `.git` that leads nowhere stands for itself. The trust in it isn't for a folder that appears there later.
  return { link, gitDir: findGitDir(folder) ?? link }
}
/**
 * Explains why work can't go on in a worktree: its folder is gone, or only its repository, for example because the project was
 * deleted and cloned again. Null if it can.
 */
export function findWorktreeLoss(folder: string): string | null {
  if (!existsSync(folder)) return `The worktree ${folder} is gone.`
  const { link, gitDir } = findCheckout(folder) ?? {}
  const isLost = link !== undefined && link === gitDir && !statSync(link).isDirectory()
  return isLost ? `The repository of the worktree ${folder} is gone. Its files are still there.` : null
}
/**
 * Returns the file whose existence records that the person trusts a git folder. `link` is the `.git` that leads there from
 * elsewhere. Another folder at the same path has another record.
 */
function recordOf(gitDir: string, link = gitDir): string {
  const { birthtimeMs, ino } = statSync(gitDir, { throwIfNoEntry: false }) ?? {}
  // The null keeps the records of earlier versions valid.
  const name = createHash('sha256')
    .update(JSON.stringify([link, [ino, birthtimeMs].join(), null]))
    .digest('hex')
  return join(dataFolder(), 'trusted-repositories', name)
}

/** Matches the git folders of worktrees and submodules, which lie in that of their repository. */
const WITHIN_REPOSITORY = /^(.+)[\\/](?:modules|worktrees)[\\/]/s
export function isTrustedGitDir(gitDir: string): boolean {
  const repository = WITHIN_REPOSITORY.exec(gitDir)?.[1]
  return existsSync(recordOf(gitDir)) || (repository !== undefined && isTrustedGitDir(repository))
}
/** Worktrees and submodules need no trust of their own. But a stranger's `.git` may lead to any repository of the person, too. */
function isTrustedCheckout({ link, gitDir }: Checkout): boolean {
  if (existsSync(recordOf(gitDir, link))) return true
  const isWorktree = link !== gitDir && followFile(gitDir, 'gitdir') === link
  if (isWorktree) return isTrustedGitDir(gitDir)
  const outer = findCheckout(dirname(dirname(link)))
  return outer !== null && isPathInside(gitDir, join(outer.gitDir, 'modules')) && isTrustedCheckout(outer)
}
/** Tells if git may run in a folder: Orvo made the repository there, or the person trusts it, or there is none. */
export function isTrusted(folder: string): boolean {
  const checkout = existsSync(folder) ? findCheckout(resolveLinks(folder)) : null
  return !checkout || isTrustedCheckout(checkout)
}
/** Lets git run in the repository to which a folder belongs, and in all its worktrees. */
export function trustRepository(folder: string): void {
  const checkout = findCheckout(resolveLinks(folder))
  if (!checkout) return
  const { link, gitDir } = checkout
  for (const record of [recordOf(gitDir, link), recordOf(followFile(gitDir, 'commondir') ?? gitDir)]) {
    mkdirSync(dirname(record), { recursive: true, mode: 0o700 })
    writeFileSync(record, link)
  }
}
/** Tells if the repository of a folder is one that the person trusted at its former path. A copy of the repository isn't. */
export function hasMoved(from: string, to: string): boolean {
  const link = join(to, '.git')
  if (endsSearch(link)) return existsSync(recordOf(link, join(from, '.git')))
  // The project may be a subfolder of its repository.
  return dirname(to) !== to && basename(from) === basename(to) && hasMoved(dirname(from), dirname(to))
}
/** Keeps the trust in a repository whose folder was moved. */
export function keepTrust(from: string, to: string): void {
  if (hasMoved(from, to)) trustRepository(to)
}

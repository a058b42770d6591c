import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, realpathSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { isPathInside } from '@shared/paths.ts'
import { dataFolder } from '../data-folder.ts'
import { readText } from './branch-of-folder.ts'

/** A `.git` and the folder to which it leads. They differ if `.git` is a file or a link, as in worktrees and submodules. */
interface Checkout {
  link: string
  gitDir: string
}

/** Reads a file in which git keeps the path of a folder. Without such a file, returns the folder that would contain it. */
function readPath(folder: string, file: string): string {
  const text = readText(join(folder, file))
  return resolve(folder, text.replace(/^gitdir: /, '').replace(/[\r\n]+$/, ''))
}
const resolveLinks = (path: string) => (existsSync(path) ? realpathSync.native(path) : path)

/** Finds the `.git` that git would use in a folder. Doesn't start git, because that isn't safe yet. */
export function findCheckout(folder: string): Checkout | null {
  const link = join(folder, '.git')
  const above = dirname(folder)
  if (!existsSync(link)) return above === folder ? null : findCheckout(above)
  return { link, gitDir: resolveLinks(statSync(link).isDirectory() ? link : readPath(folder, '.git')) }
}
/**
 * Tells if a checkout belongs to the repository to which its `.git` leads. That of a stranger's folder may lead to any of the
 * person's repositories.
 */
function isPartOfRepository({ link, gitDir }: Checkout): boolean {
  const isWorktree = readPath(gitDir, 'gitdir') === link
  if (isWorktree || link === gitDir) return true
  const outer = findCheckout(dirname(dirname(link)))
  const isSubmodule = outer !== null && isPathInside(gitDir, join(outer.gitDir, 'modules'))
  return isSubmodule && isPartOfRepository(outer)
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
/** Tells if git may run in a folder: Orvo made the repository there, or the person trusts it, or there is none. */
export function isTrusted(folder: string): boolean {
  const checkout = existsSync(folder) ? findCheckout(resolveLinks(folder)) : null
  if (!checkout) return true
  const { link, gitDir } = checkout
  return existsSync(recordOf(gitDir, link)) || (isPartOfRepository(checkout) && isTrustedGitDir(gitDir))
}
/** Lets git run in the repository to which a folder belongs, and in all its worktrees. */
export function trustRepository(folder: string): void {
  const checkout = findCheckout(resolveLinks(folder))
  if (!checkout) return
  const { link, gitDir } = checkout
  for (const record of [recordOf(gitDir, link), recordOf(readPath(gitDir, 'commondir'))]) {
    mkdirSync(dirname(record), { recursive: true, mode: 0o700 })
    writeFileSync(record, link)
  }
}
/** Keeps the trust in a repository whose folder was moved. */
export function keepTrust(from: string, to: string): void {
  if (existsSync(recordOf(join(to, '.git'), join(from, '.git')))) trustRepository(to)
}
/** Trusts a repository that Orvo created. If that can't be recorded, for example on a full disk, the person is asked later. */
export function trustOwnRepository(folder: string): void {
  try {
    trustRepository(folder)
  } catch (error) {
    console.error('[git] a new repository will be asked about:', error)
  }
}

import { existsSync, lstatSync, readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { join } from 'node:path'
import { readCopies } from '../git/worktrees/copy-untracked.ts'

/** Folders for fetched packages, each with the lock files by which a package manager fetches the same packages again. */
const PACKAGES = new Map([
  [
    'node_modules',
    [
      'package-lock.json',
      'npm-shrinkwrap.json',
      'yarn.lock',
      'pnpm-lock.yaml',
      'bun.lock',
      'bun.lockb',
      'deno.lock',
    ],
  ],
  ['vendor', ['composer.lock', 'go.sum', 'Gemfile.lock']],
  ['.venv', ['uv.lock', 'poetry.lock', 'pdm.lock', 'Pipfile.lock']],
  ['Pods', ['Podfile.lock']],
])

/**
 * Tells if a path belongs to packages that a package manager fetches again. Nothing else that git ignores counts as replaceable: in
 * folders like `dist`, people also keep what no build makes. The path is relative to the checkout's root.
 */
export function isFetchedAgain(root: string, path: string): boolean {
  const names = path.split('/').filter(Boolean)
  const hasLock = (depth: number, locks: readonly string[]) =>
    locks.some(lock => existsSync(join(root, ...names.slice(0, depth), lock)))
  return names.some((name, at) => {
    const locks = PACKAGES.get(name)
    // Only in a workspace of several Node.js packages, the lock file is in a folder further up. A `vendor` without a lock file beside
    // it often has files that people have put there themselves.
    const first = name === 'node_modules' ? 0 : at
    return !!locks && names.slice(first, at + 1).some((_, index) => hasLock(first + index, locks))
  })
}

/** Limits for comparing an ignored folder with the project's copy. A larger folder counts as existing only here. */
const MAX_FILES = 2000
const MAX_BYTES = 64 * 1024 * 1024
/** A folder with more files of its own is named, not its files. */
const MAX_NAMED = 3

export interface IgnoredPlace {
  /** Current folder of the worktree's files. It was renamed if the removal has begun. */
  place: string
  gitDir: string
  projectRoot: string
}
/**
 * Lists those of a worktree's ignored files that would be lost with it. Files that are the same in the project's folder aren't, nor
 * copies that Orvo made when it created the worktree, unless they were changed.
 */
export function listOnlyHere(
  { place, gitDir, projectRoot }: IgnoredPlace,
  ignored: readonly string[],
): string[] {
  const isCopy = readCopies(gitDir)
  let left = { files: 0, bytes: 0 }

  function isInProject(path: string): boolean {
    const [own, other] = [place, projectRoot].map(root => join(root, path)) as [string, string]
    const [file, copy] = [own, other].map(name => lstatSync(name, { throwIfNoEntry: false }))
    // A name that isn't UTF-8 can't be found as text.
    if (!file) return !path.includes('\uFFFD')
    if (file.isSymbolicLink()) return !!copy?.isSymbolicLink() && readlinkSync(own) === readlinkSync(other)
    // Pipes and sockets hold no data, nor do empty files.
    if (!file.isFile() || file.size === 0) return true
    left.bytes -= file.size
    return (
      !!copy?.isFile() &&
      copy.size === file.size &&
      left.bytes >= 0 &&
      readFileSync(own).equals(readFileSync(other))
    )
  }
  function* walk(path: string): Generator<string> {
    if (lstatSync(join(place, path), { throwIfNoEntry: false })?.isDirectory())
      for (const name of readdirSync(join(place, path))) yield* walk(`${path.replace(/\/$/, '')}/${name}`)
    else if (left.files-- <= 0 || !(isCopy(place, path) || isInProject(path))) yield path
  }
  return ignored
    .filter(path => !isFetchedAgain(place, path))
    .flatMap(path => {
      left = { files: MAX_FILES, bytes: MAX_BYTES }
      const files: string[] = []
      for (const file of walk(path)) if (files.push(file) > MAX_NAMED) return path
      return files
    })
}

import { existsSync, lstatSync, readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { join } from 'node:path'
import { isMarkedCache, isWrittenByTools } from '../../folders/build-outputs.ts'
import { readNoted } from './noted-files.ts'

/** Folders of installed packages, each with the lock files from which the package manager can install them again. */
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
 * Tells if a path is in a folder of packages that the package manager can install again. The path is relative to the checkout's root.
 */
export function isFetchedAgain(root: string, path: string): boolean {
  const names = path.split('/').filter(Boolean)
  const hasLock = (depth: number, locks: readonly string[]) =>
    locks.some(lock => existsSync(join(root, ...names.slice(0, depth), lock)))
  return names.some((name, at) => {
    const locks = PACKAGES.get(name)
    // A workspace of several Node.js packages has its only lock file in a folder further up. For other package managers, the lock
    // file has to be beside the folder: a `vendor` without one often contains people's own files.
    const first = name === 'node_modules' ? 0 : at
    return !!locks && names.slice(first, at + 1).some((_, index) => hasLock(first + index, locks))
  })
}

/**
 * Tells if a path that git lists as ignored comes back by itself: as an installed package, or as the output or cache of a tool. The
 * path is relative to the checkout's root.
 */
export function comesBack(root: string, path: string): boolean {
  const names = path.split('/').filter(Boolean)
  const folders = names
    .map((_, at) => join(root, ...names.slice(0, at + 1)))
    .filter(folder => lstatSync(folder, { throwIfNoEntry: false })?.isDirectory())
  // Git ignores a folder as a whole only at the end of the path. A folder above, such as `build` with the project's own scripts,
  // isn't made by tools, and what is ignored in there may be a person's `.env`.
  const ignored = folders[names.length - 1]
  return (
    isFetchedAgain(root, path) ||
    folders.some(isMarkedCache) ||
    (ignored !== undefined && isWrittenByTools(ignored))
  )
}

/** Limits for comparing an ignored folder with the project's copy. A larger folder counts as existing only here. */
const MAX_FILES = 2000
const MAX_BYTES = 64 * 1024 * 1024
/** Number of files that exist only here above which their folder is listed instead. */
const MAX_NAMED = 3

export interface IgnoredPlace {
  /** Current folder of the worktree's files. The removal renames it first. */
  place: string
  gitDir: string
  projectRoot: string
}
/**
 * Lists the ignored files of a worktree that would be lost with it. Files that are the same in the project's folder are left out,
 * and so are unchanged copies that Orvo made when it created the worktree.
 */
export function listOnlyHere(
  { place, gitDir, projectRoot }: IgnoredPlace,
  ignored: readonly string[],
): string[] {
  const copies = readNoted({ gitDir, root: place }, 'copies')
  let left = { files: 0, bytes: 0 }

  function isInProject(path: string): boolean {
    const [own, other] = [place, projectRoot].map(root => join(root, path)) as [string, string]
    const [file, copy] = [own, other].map(name => lstatSync(name, { throwIfNoEntry: false }))
    // A file whose name isn't UTF-8 can't be opened by its text, so it counts as existing only here.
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
    else if (left.files-- <= 0 || !(copies.has(path) || isInProject(path))) yield path
  }
  return ignored
    .filter(path => !comesBack(place, path))
    .flatMap(path => {
      left = { files: MAX_FILES, bytes: MAX_BYTES }
      const files: string[] = []
      for (const file of walk(path)) if (files.push(file) > MAX_NAMED) return path
      return files
    })
}

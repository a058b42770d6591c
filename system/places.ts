import { readlinkSync, realpathSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { applicationData } from './before-build.mjs'

export { applicationData }

/**
 * The folder for new worktrees, unless the person has chosen another. On macOS and Windows it isn't among Orvo's data: many Makefiles
 * fail at the blank in "Application Support", and many programs of Windows at paths of more than 260 letters.
 */
export function worktreesFolder(dataFolder: string): string {
  const isUsual = ['darwin', 'win32'].includes(process.platform) && dataFolder.startsWith(applicationData())
  return join(isUsual ? join(homedir(), '.orvo') : dataFolder, 'git-worktrees', 'roots')
}

/**
 * Tells if a file has the name of a device on Windows, such as `nul`. Scripts for other shells create such files there by mistake, and
 * git can't store them.
 */
export const isDeviceName = (name: string): boolean =>
  process.platform === 'win32' && /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i.test(name)

/** How many links to missing files are followed. Systems take a longer chain for a loop, too. */
const MAX_LINKS = 40
const areSpelledAlike = (one: string, other: string) =>
  one.normalize().toLowerCase() === other.normalize().toLowerCase()

/** Null for everything that isn't a link, and where the system refuses to look: in folders of others, or on a lost disk. */
function readLink(path: string): string | null {
  try {
    return readlinkSync(path)
  } catch {
    return null
  }
}
function follow(path: string, links: number): string {
  try {
    const real = realpathSync(path)
    // On Windows, `native` replaces the letter of a network drive. Many programs can't start in the folder that it returns.
    const spelled = realpathSync.native(real)
    return areSpelledAlike(real, spelled) ? spelled : real
  } catch {
    const parent = dirname(path)
    if (parent === path) return path
    const folder = follow(parent, links)
    const file = join(folder, basename(path))
    const target = links < MAX_LINKS ? readLink(file) : null
    return target === null ? file : follow(resolve(folder, target), links + 1)
  }
}
/**
 * Returns the one path by which a file or folder is stored and compared: absolute, without links, and spelled as its disk spells
 * it, also where that ignores case or Unicode forms. Git, too, answers with such paths. A file needn't exist yet: its path is the
 * one at which writing would create it. In the backend's main process, wait for `whenAnswering` first, because a lost network disk
 * would block it.
 */
export const toRealPath = (path: string): string => follow(resolve(path), 0)

/** Works like `toRealPath`, but the file or folder itself keeps its name if it is a link. So what is done to it is done to the link. */
export function inRealFolder(path: string): string {
  const given = resolve(path)
  return join(toRealPath(dirname(given)), basename(given))
}

/** Tells if two real paths name the same file or folder. On Linux, they can differ in case, if their disk ignores it. */
export function isSamePlace(one: string, other: string): boolean {
  if (one === other) return true
  if (!areSpelledAlike(one, other)) return false
  const [file, otherFile] = [one, other].map(path => statSync(path, { bigint: true, throwIfNoEntry: false }))
  return !!file && file.ino === otherFile?.ino && file.dev === otherFile.dev
}

/** Replaces "~" by the person's home folder. People and programs write that for it, on Windows also before a backslash. */
export const expandHome = (path: string): string =>
  /^~(?=$|[/\\])/.test(path) ? join(homedir(), path.slice(1)) : path
/** The person's home folder, as a real path. */
export const homeFolder = (): string => toRealPath(homedir())
/** Returns the home folder that a program with this environment takes. On Windows, `HOME` may name another one, for git. */
export const homeFolderIn = (env: NodeJS.ProcessEnv): string =>
  (process.platform === 'win32' ? env.USERPROFILE : env.HOME) || homeFolder()
/** Names a real path as the person's shells do, if their home folder is behind a link. They write `~` only for such paths. */
export function nameInShells(path: string): string {
  const way = relative(homeFolder(), path)
  return way.split(sep)[0] === '..' || isAbsolute(way) ? path : join(homedir(), way)
}

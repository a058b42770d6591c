import { execFile } from 'node:child_process'
import { join, relative } from 'node:path'
import { promisify } from 'node:util'
import { findProgram } from './programs.ts'

/** The ending by which a file is known as an archive; null for other files. */
export const archiveEnding = (name: string): string | null =>
  /\.(zip|tar\.gz|tgz|tar\.bz2|tbz2)$/i.exec(name)?.[0].toLowerCase() ?? null

const ON_WINDOWS = process.platform === 'win32'
/** Windows has a `tar` that unpacks all archives. The one that Git Bash puts before it can't read `.zip`. */
const TAR = ON_WINDOWS ? join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'tar.exe') : 'tar'
/** Other systems may have GNU's `tar`, which needs other programs for these archives. */
const TOOLS: Record<string, string> = ON_WINDOWS
  ? {}
  : { '.zip': 'unzip', '.tar.bz2': 'bzip2', '.tbz2': 'bzip2' }
const toolFor = (name: string) => TOOLS[archiveEnding(name) ?? ''] ?? TAR

/** The program that has to be installed before an archive can be unpacked; null if nothing is missing. */
export const missingUnpacker = (name: string): string | null =>
  findProgram(toolFor(name)) ? null : toolFor(name)

/**
 * Unpacks an archive into a folder. Nothing is ever written outside of it, because these programs refuse or shorten names that
 * lead out, and create links only after all files.
 */
export async function unpack(file: string, folder: string): Promise<void> {
  // With -n, a second file of the same name is skipped. Otherwise `unzip` would ask what to do.
  const [program, ...args] = toolFor(file) === 'unzip' ? ['unzip', '-qn'] : [TAR, '--no-same-owner', '-xf']
  // The path is relative, because `tar` takes what stands before a colon for the name of another computer.
  await promisify(execFile)(program!, [...args, relative(folder, file)], { cwd: folder })
}

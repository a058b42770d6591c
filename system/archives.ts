import { execFile, spawn, type StdioOptions } from 'node:child_process'
import { basename, dirname, join, relative } from 'node:path'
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
 * Throws if an archive holds more than `maxBytes`, because a small one can hold enough to fill the disk. The archive is read to its
 * end for that: the sizes that it names may be wrong.
 */
async function requireSize(file: string, maxBytes: number): Promise<void> {
  const [program, print] = toolFor(file) === 'unzip' ? ['unzip', '-p'] : [TAR, '-xOf']
  const stdio: StdioOptions = ['ignore', 'pipe', 'ignore']
  const reader = spawn(program, [print, basename(file)], { cwd: dirname(file), stdio })
  // Whatever is wrong with the program or the archive is reported when it is unpacked.
  reader.on('error', () => {})
  let left = maxBytes
  for await (const part of reader.stdout!) {
    left -= (part as Buffer).length
    // Leaving the loop closes the pipe, which ends the program.
    if (left < 0) throw new Error(`its archive holds more than ${maxBytes / 1_000_000} MB`)
  }
}

/**
 * Unpacks an archive into a folder, unless it holds more than `maxBytes`. Nothing is ever written outside of the folder, because
 * these programs refuse or shorten names that lead out, and create links only after all files.
 */
export async function unpack(file: string, folder: string, maxBytes: number): Promise<void> {
  await requireSize(file, maxBytes)
  // With -n, a second file of the same name is skipped. Otherwise `unzip` would ask what to do.
  const [program, ...args] = toolFor(file) === 'unzip' ? ['unzip', '-qn'] : [TAR, '--no-same-owner', '-xf']
  // The path is relative, because `tar` takes what stands before a colon for the name of another computer.
  await promisify(execFile)(program!, [...args, relative(folder, file)], { cwd: folder }).catch(
    (cause: unknown) => {
      throw new Error('its archive can’t be unpacked', { cause })
    },
  )
}

import { execFile } from 'node:child_process'
import { relative } from 'node:path'
import { promisify } from 'node:util'
import { findProgram } from './programs.ts'

/** The ending by which a file is known as an archive; null for other files. */
export const archiveEnding = (name: string): string | null =>
  /\.(zip|tar\.gz|tgz|tar\.bz2|tbz2)$/i.exec(name)?.[0].toLowerCase() ?? null

/** On Linux, `tar` can't unpack all archives alone. That of macOS and Windows can. */
const TOOLS: Record<string, string> =
  process.platform === 'linux' ? { '.zip': 'unzip', '.tar.bz2': 'bzip2', '.tbz2': 'bzip2' } : {}
const toolFor = (name: string) => TOOLS[archiveEnding(name) ?? ''] ?? 'tar'

/** The program that has to be installed before an archive can be unpacked; null if nothing is missing. */
export const missingUnpacker = (name: string): string | null =>
  findProgram(toolFor(name)) ? null : toolFor(name)

/**
 * Unpacks an archive into a folder. Nothing is ever written outside of it, because these programs refuse or shorten names that
 * lead out, and create links only after all files.
 */
export async function unpack(file: string, folder: string): Promise<void> {
  // With -n, a second file of the same name is skipped. Otherwise `unzip` would ask what to do.
  const [program, ...args] = toolFor(file) === 'unzip' ? ['unzip', '-qn'] : ['tar', '--no-same-owner', '-xf']
  // The path is relative, because `tar` takes what stands before a colon for the name of another computer.
  await promisify(execFile)(program!, [...args, relative(folder, file)], { cwd: folder })
}

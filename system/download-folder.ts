import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'

/** PowerShell script that prints the path of the download folder. Many people have moved theirs to a larger disk. */
const ON_WINDOWS = `[Console]::OutputEncoding = [Text.Encoding]::UTF8
(New-Object -ComObject Shell.Application).NameSpace('shell:Downloads').Self.Path`

async function findNamed(): Promise<string | undefined> {
  if (process.platform === 'win32') {
    const options = { encoding: 'utf8', windowsHide: true } as const
    const args = ['-NoProfile', '-NonInteractive', '-Command', ON_WINDOWS]
    const told = await promisify(execFile)('powershell', args, options).catch(() => null)
    return told?.stdout.trim()
  }
  const config = process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
  const text = await readFile(join(config, 'user-dirs.dirs'), 'utf8').catch(() => '')
  return /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(text)?.[1]?.replace(/^\$HOME/, homedir())
}
/** Finds the folder in which the person's browsers save files. */
export const downloadFolder = async (): Promise<string> => (await findNamed()) || join(homedir(), 'Downloads')

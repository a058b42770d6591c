import { execFile } from 'node:child_process'
import { accessSync, constants, existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, isAbsolute, join } from 'node:path'
import { promisify } from 'node:util'

const ENDINGS = process.platform === 'win32' ? ['.exe', '.cmd', '.bat'] : ['']

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}

let nodeVersion: number | undefined
/** Asks the person's own Node.js, with which agents run, for its version. */
export async function learnNodeVersion(): Promise<void> {
  const node = findProgram('node')
  if (!node || nodeVersion !== undefined) return
  const { stdout } = await promisify(execFile)(node, ['--version'], { timeout: 5000 }).catch(() => ({
    stdout: '',
  }))
  nodeVersion = Number(/^v(\d+)/.exec(stdout)?.[1] ?? 0)
}
/** False without Node.js, and for one that is known to be older. */
export const hasNode = (major: number): boolean =>
  findProgram('node') !== null && (nodeVersion === undefined || nodeVersion >= major)

/** Whether `npx` has a package in its store already. */
export function isFetched(npmPackage: string, version: string): boolean {
  const store = join(process.env.npm_config_cache || join(homedir(), '.npm'), '_npx')
  try {
    return readdirSync(store).some(folder => {
      const path = join(store, folder, 'node_modules', npmPackage, 'package.json')
      return existsSync(path) && readFileSync(path, 'utf8').includes(`"version": "${version}"`)
    })
  } catch {
    return false
  }
}

/** Where a program lies; nothing when it isn't installed. */
export function findProgram(command: string): string | null {
  if (isAbsolute(command))
    return [command, ...ENDINGS.map(ending => command + ending)].find(isProgram) ?? null
  for (const folder of (process.env.PATH ?? '').split(delimiter))
    for (const ending of ENDINGS) {
      const path = join(folder, command + ending)
      if (folder && isProgram(path)) return path
    }
  return null
}

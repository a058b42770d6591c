import { spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, isAbsolute, join } from 'node:path'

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
/** The major version of the person's own Node.js, with which agents run; 0 when there is none. */
export function findNodeVersion(): number {
  const node = findProgram('node')
  if (!node) return 0
  const ask = () => spawnSync(node, ['--version'], { encoding: 'utf8', timeout: 5000 }).stdout
  return (nodeVersion ??= Number(/^v(\d+)/.exec(ask() ?? '')?.[1] ?? 0))
}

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
  if (isAbsolute(command)) return isProgram(command) ? command : null
  for (const folder of (process.env.PATH ?? '').split(delimiter))
    for (const ending of ENDINGS) {
      const path = join(folder, command + ending)
      if (folder && isProgram(path)) return path
    }
  return null
}

import { execFile } from 'node:child_process'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { findProgram } from '@system/programs.ts'

let nodeVersion: number | undefined
/** Reads the version of the person's Node.js, which runs the agents. */
export async function learnNodeVersion(): Promise<void> {
  const node = findProgram('node')
  if (!node || nodeVersion !== undefined) return
  const { stdout } = await promisify(execFile)(node, ['--version'], { timeout: 5000 }).catch(() => ({
    stdout: '',
  }))
  nodeVersion = Number(/^v(\d+)/.exec(stdout)?.[1] ?? 0)
}
/** False without Node.js or with an older version. True while the version is unknown. */
export const hasNode = (major: number): boolean =>
  findProgram('node') !== null && (nodeVersion === undefined || nodeVersion >= major)

/** Whether `npx` has the package in its cache. */
export function isFetched(npmPackage: string, version: string): boolean {
  const { npm_config_cache: named, LOCALAPPDATA: local } = process.env
  const usual = process.platform === 'win32' && local ? join(local, 'npm-cache') : join(homedir(), '.npm')
  const store = join(named || usual, '_npx')
  try {
    return readdirSync(store).some(folder => {
      const path = join(store, folder, 'node_modules', npmPackage, 'package.json')
      return existsSync(path) && readFileSync(path, 'utf8').includes(`"version": "${version}"`)
    })
  } catch {
    return false
  }
}

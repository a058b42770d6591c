import { execFile } from 'node:child_process'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { personEnvironment } from '@system/person-environment.ts'
import { findProgram, startOf } from '@system/programs.ts'

const ASK_MS = 30_000

let nodeVersion: number | undefined
/** The path of the Node.js that `nodeVersion` belongs to. */
let askedNode: string | undefined
/** Finds out which version of Node.js the person has installed. Agents run in it. */
export async function learnNodeVersion(): Promise<void> {
  const node = findProgram('node')
  if (!node || node === askedNode) return
  const { stdout } = await promisify(execFile)(node, ['--version'], { timeout: 5000 }).catch(() => ({
    stdout: '',
  }))
  askedNode = node
  nodeVersion = Number(/^v(\d+)/.exec(stdout)?.[1] ?? 0)
}
/** Tells if Node.js is installed in this version or a newer one. As long as the version isn't known, the answer is yes. */
export const hasNode = (major: number): boolean =>
  findProgram('node') !== null && (nodeVersion === undefined || nodeVersion >= major)

/** Packages that `npx` has started. In npm's settings, the person may have chosen another folder for them than the usual one. */
const started = new Set<string>()
export const noteStarted = (npmPackage: string): void => void started.add(npmPackage)
/** Tells if a package, named with its version, was downloaded already, so that `npx` can start it without a network. */
export function isFetched(npmPackage: string): boolean {
  if (started.has(npmPackage)) return true
  const at = npmPackage.lastIndexOf('@')
  const [name, version] = [npmPackage.slice(0, at), npmPackage.slice(at + 1)]
  const { npm_config_cache: named, LOCALAPPDATA: local } = process.env
  const usual = process.platform === 'win32' && local ? join(local, 'npm-cache') : join(homedir(), '.npm')
  const store = join(named || usual, '_npx')
  try {
    return readdirSync(store).some(folder => {
      const path = join(store, folder, 'node_modules', name, 'package.json')
      return existsSync(path) && readFileSync(path, 'utf8').includes(`"version": "${version}"`)
    })
  } catch {
    return false
  }
}

/** Throws if a package, named with its version, doesn't exist. */
export async function requirePackage(npmPackage: string): Promise<void> {
  if (isFetched(npmPackage)) return
  const { file, args, verbatim } = startOf('npm', ['view', npmPackage, 'version'])
  const options = { timeout: ASK_MS, env: personEnvironment(), windowsVerbatimArguments: verbatim }
  await promisify(execFile)(file, args, options).catch((cause: { stderr?: string }) => {
    const isMissing = cause.stderr?.includes('E404')
    throw new Error(
      isMissing
        ? `The list names ${npmPackage}, which doesn’t exist.`
        : `npm can’t find out whether ${npmPackage} exists. Check the network, then try again.`,
      { cause },
    )
  })
}

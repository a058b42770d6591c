import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { personEnvironment } from '@system/person-environment.ts'

/** The folders of a checkout: its own, which has HEAD, and that of its repository, which has the branches. */
export interface GitFolders {
  gitDir: string
  commonDir: string
}

const run = promisify(execFile)
/**
 * Asks git what has to be known before `runGit` may start it in a checkout. So only questions for which git runs none of the
 * repository's programs may be asked here.
 */
export async function askGit({ gitDir }: GitFolders, ...args: readonly string[]): Promise<string> {
  // Set when Orvo was started by a git hook, and would lead to another repository.
  const { GIT_COMMON_DIR: _, ...env } = personEnvironment()
  const options = { env, maxBuffer: Infinity, windowsHide: true }
  return (await run('git', ['--git-dir', gitDir, ...args], options)).stdout
}

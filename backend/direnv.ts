import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { personEnvironment } from '@system/person-environment.ts'
import { findProgram } from '@system/programs.ts'
import { learnLoginEnvironment } from './login-environment.ts'

/** The files from which direnv takes variables, if its own settings allow that. */
const FILES = ['.envrc', '.env']
const isInReach = (folder: string): boolean =>
  FILES.some(name => existsSync(join(folder, name))) ||
  (dirname(folder) !== folder && isInReach(dirname(folder)))

/**
 * Returns the variables that direnv gives a terminal in a folder, for programs that are started without one. Undefined stands for
 * those that it removes. There are none before the person has allowed the folder's file with `direnv allow`.
 */
export async function direnvVariables(folder: string, signal?: AbortSignal): Promise<NodeJS.ProcessEnv> {
  await learnLoginEnvironment()
  const env = personEnvironment()
  const program = findProgram('direnv')
  // Orvo itself may have been started in a terminal with the variables of another folder. Direnv then takes them back.
  if (!program || !(env.DIRENV_DIFF || isInReach(folder))) return {}
  return await new Promise(done => {
    const options = { cwd: folder, env, maxBuffer: Infinity, signal }
    // Direnv fails where a file isn't allowed, and after errors in it. In a terminal, what it prints holds then, too.
    const child = execFile(program, ['export', 'json'], options, (error, printed, told) => {
      if (error) console.warn(`[direnv] ${folder}:`, told.trim())
      // An aborted direnv may have printed only a part.
      const variables = JSON.parse((!signal?.aborted && printed) || '{}') as Record<string, string | null>
      done(Object.fromEntries(Object.entries(variables).map(([name, value]) => [name, value ?? undefined])))
    })
    child.stdin?.end()
  })
}

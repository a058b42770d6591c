import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { basename, delimiter } from 'node:path'
import { personEnvironment } from './person-environment.ts'
import { ownTree, signalTree } from './process-trees.ts'
import { findOwnShell, quoteWord, terminalArguments } from './shells.ts'

/** Variables that describe the asked shell itself, and its terminal: it has none. */
const OF_THE_SHELL = /^(PWD|OLDPWD|SHLVL|_|TERM|LINES|COLUMNS|GPG_TTY)$/
/** How long start-up files may take. One that asks something, or hangs, would never end. */
const LIMIT_MS = 10_000

/** How to run a line in a shell that has read the same files as a new terminal after a login. Null for shells that aren't known. */
function askShell(line: string, env: NodeJS.ProcessEnv): [file: string, args: string[]] | null {
  const shell = findOwnShell(env)
  const name = basename(shell)
  if (name === 'zsh' || name === 'fish') return [shell, ['-ilc', line]]
  if (name !== 'bash') return null
  if (terminalArguments().includes('-l')) return [shell, ['-ilc', line]]
  // An interactive login shell would read `.profile`, but not `.bashrc` as terminals do. Systems often let the former set `PATH`
  // anew, so what terminals find comes first.
  const path = `PATH=${quoteWord(env.PATH ?? '')}:$PATH`
  return [shell, ['-lc', `${path} exec ${quoteWord(shell)} -ic ${quoteWord(line)}`]]
}

/** Environment that programs inherit from the shell that starts them. */
export interface ShellEnvironment {
  variables: Record<string, string>
  /** Rights that new files don't get, as a number with three octal digits. */
  umask: number
}
/**
 * Asks the person's shell for the environment that its start-up files make, such as the folders of nvm in `PATH`. Null if it
 * doesn't tell.
 */
export function readLoginEnvironment(limitMs = LIMIT_MS): Promise<ShellEnvironment | null> {
  const env = personEnvironment()
  // Start-up files may print anything, so each variable stands behind a mark. Values may have several lines.
  const mark = randomBytes(12).toString('hex')
  const printAll = `for (name in ENVIRON) printf "%s=%s=%s", "${mark}", name, ENVIRON[name]`
  const print = `BEGIN { ${printAll}; "umask" | getline umask; print "${mark}!" umask }`
  const start = process.platform === 'win32' ? null : askShell(`awk '${print}'`, env)
  if (!start) return Promise.resolve(null)
  return new Promise(done => {
    // In a session of its own, the shell can't ask anything in the terminal in which Orvo was started.
    const child = spawn(...start, { ...ownTree(), env, stdio: ['ignore', 'pipe', 'ignore'] })
    const end = (found: ShellEnvironment | null) => {
      clearTimeout(timer)
      child.stdout.destroy()
      done(found)
    }
    const timer = setTimeout(() => {
      signalTree(child, 'SIGKILL')
      end(null)
    }, limitMs)
    let printed = ''
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      printed += text
      const [, all, umask] = new RegExp(`^([^]*)${mark}!(\\d+)\n`).exec(printed) ?? []
      if (all === undefined) return
      const entries = all.split(`${mark}=`).slice(1)
      const variables = entries.map(entry => {
        const at = entry.indexOf('=')
        return [entry.slice(0, at), entry.slice(at + 1)] as const
      })
      const found = Object.fromEntries(variables.filter(([name]) => !OF_THE_SHELL.test(name)))
      const PATH = [...new Set(found.PATH?.split(delimiter))].join(delimiter)
      end({ variables: { ...found, PATH }, umask: Number.parseInt(umask!, 8) })
    })
    child.once('error', () => end(null))
    child.once('close', () => end(null))
  })
}

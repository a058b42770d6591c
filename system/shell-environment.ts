import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { basename } from 'node:path'
import { personEnvironment } from './person-environment.ts'
import { ownTree } from './process-trees.ts'
import { listProcesses, readProcess } from './processes.ts'
import { sendSignal } from './runs.ts'
import { findOwnShell, isShellName, READ_BASH_FILES, terminalArguments } from './shells.ts'

/**
 * Variables for the asked shell, which has no terminal of its own. Start-up files that open tmux, screen or Zellij do so only
 * outside of them, and often skip the rest in a terminal that can do nothing.
 */
const AS_IN_TERMINAL = { TERM: 'xterm-256color', TMUX: 'none', STY: 'none', ZELLIJ: 'none' }
/** Variables that describe the asked shell itself, and its terminal: programs without a terminal have neither. */
const OF_THE_SHELL =
  /^(PWD|OLDPWD|SHLVL|_|TERM|TMUX|STY|ZELLIJ|LINES|COLUMNS|GPG_TTY|TTY|COLORTERM|COLORFGBG|TERM_PROGRAM)$/
const LIMIT_MS = 10_000

/** Runs what each shell does before its first prompt. There, direnv and most version managers look at the current folder. */
const BEFORE_PROMPT: Readonly<Record<string, string>> = {
  bash: 'for __orvo in "${PROMPT_COMMAND[@]}"; do eval "$__orvo"; done',
  zsh: 'for __orvo in precmd $precmd_functions; do (( $+functions[$__orvo] )) && $__orvo; done',
  fish: 'emit fish_prompt',
}

/** The variables and rights that programs inherit from the shell that starts them. */
export interface ShellEnvironment {
  variables: Record<string, string>
  /** Rights that new files don't get, as a number with three octal digits. */
  umask: number
}
/** A shell that was asked, and those variables that are its own. */
interface Asked {
  shell: string
  env: Record<string, string>
}

/** When to give up on a shell. */
interface Limits {
  /** How long start-up files may take. A file that asks something, or hangs, would never end. */
  limitMs?: number
  /** Whether the folder may take minutes to load, such as the packages of its `.envrc`. Only start-up files are limited then. */
  mayLoad?: boolean
  signal?: AbortSignal
}

const isOwn = (name: string) => OF_THE_SHELL.test(name)
/** Returns the variables that programs have from the shell that starts them, without those about the shell and its terminal. */
export const inheritedVariables = (env: Readonly<NodeJS.ProcessEnv>): Record<string, string> =>
  Object.fromEntries(Object.entries(personEnvironment(env)).filter(([name]) => !isOwn(name)))

/**
 * Asks the person's shell for the environment that a new terminal in a folder has, such as the folders of nvm in `PATH` and the
 * variables of direnv. `env` is what that terminal would be started with. Null if the shell doesn't tell.
 */
export async function readShellEnvironment(
  folder: string,
  env: Readonly<NodeJS.ProcessEnv>,
  limits: Limits = {},
): Promise<ShellEnvironment | null> {
  const known = personEnvironment(env)
  let asked: Asked | null = { shell: findOwnShell(known), env: { ...known, ...AS_IN_TERMINAL } }
  if (!isShellName(asked.shell)) return null
  // Each start-up file may replace its shell by another one, which then has files of its own.
  for (let count = 0; count < 3 && asked; count++) {
    const found: ShellEnvironment | Asked | null = await ask(folder, asked, limits)
    if (!found || 'umask' in found) return found
    asked = found
  }
  return null
}

/**
 * How to start a shell so that it runs lines once it has read its start-up files. `forSuccessor` is read only by another shell that
 * has replaced it meanwhile, from a pipe: what Node.js gives as standard input is a socket, which fish refuses.
 */
function startWith(shell: string, lines: string, forSuccessor: string): string[] {
  const given = (text: string) => `<<'ORVO_END'\n${text}\nORVO_END\n`
  const start = `exec ${given(forSuccessor)}exec "$0" "$@"`
  if (basename(shell) !== 'bash') return [start, shell, ...terminalArguments(), '-ic', lines]
  // Start-up files of bash often open another shell, but not where bash was given a command by "-c".
  return [`exec 3${given(`${READ_BASH_FILES}\n${lines}`)}${start}`, shell, '--init-file', '/dev/fd/3', '-i']
}

function ask(
  folder: string,
  { env, shell }: Asked,
  { limitMs = LIMIT_MS, mayLoad, signal }: Limits,
): Promise<ShellEnvironment | Asked | null> {
  // Start-up files may print anything, so each variable stands behind a mark. Values may have several lines.
  const mark = randomBytes(12).toString('hex')
  const printAll = (end: string) =>
    `command awk 'BEGIN { for (name in ENVIRON) printf "%s=%s=%s", "${mark}", name, ENVIRON[name]; "umask" | getline umask; print "${mark}${end}" umask }'`
  const lines = [`echo ${mark}+`, BEFORE_PROMPT[basename(shell)] ?? '', `${printAll('!')}; exit`].join('\n')
  return new Promise(done => {
    // In a session of its own, the shell can't ask anything in the terminal in which Orvo was started.
    const child = spawn('/bin/sh', ['-c', ...startWith(shell, lines, `${printAll('?')}\ncommand sleep 10`)], {
      ...ownTree(),
      cwd: folder,
      env: { ...env, ...(terminalArguments().includes('-l') && { ORVO_LOGIN: '1' }) },
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    const end = (found: ShellEnvironment | Asked | null) => {
      clearTimeout(timer)
      signal?.removeEventListener('abort', giveUp)
      child.stdout.destroy()
      done(found)
    }
    const kill = () => {
      const all = listProcesses().filter(({ session }) => session === child.pid)
      for (const { pid } of all) sendSignal(pid, 'SIGKILL')
    }
    const giveUp = () => {
      kill()
      end(null)
    }
    const timer = setTimeout(giveUp, limitMs)
    signal?.addEventListener('abort', giveUp)
    if (signal?.aborted) giveUp()
    let printed = ''
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      printed += text
      // The start-up files have been read. From now on, the folder itself may take its time.
      if (mayLoad && printed.includes(`${mark}+\n`)) clearTimeout(timer)
      const [, all, how, umask] = new RegExp(`^([^]*)${mark}([!?])(\\d+)\n`).exec(printed) ?? []
      if (all === undefined) return
      const entries = all.split(`${mark}=`).slice(1)
      const variables = Object.fromEntries(
        entries.map(entry => {
          const at = entry.indexOf('=')
          return [entry.slice(0, at), entry.slice(at + 1)] as const
        }),
      )
      if (how === '!')
        return end({ variables: inheritedVariables(variables), umask: Number.parseInt(umask!, 8) })
      // The shell may have replaced itself by another one, which still waits, so its name can be read.
      const successor = readProcess(child.pid!)?.name
      kill()
      end(successor && isShellName(successor) ? { shell: successor, env: variables } : null)
    })
    child.once('error', () => end(null))
    child.once('close', () => end(null))
  })
}

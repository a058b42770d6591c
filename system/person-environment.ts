import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { userInfo } from 'node:os'
import { delimiter, isAbsolute } from 'node:path'

/** Matches the folders of single versions that Volta puts into `PATH` for what it starts. */
const ADDED_BY_VOLTA = /[\\/]tools[\\/]image[\\/]/
/**
 * Removes what Volta has added for the Node.js that runs Orvo. Its commands would otherwise not look for the version that a project
 * chooses, also in new terminals.
 */
function leaveVolta(env = process.env): void {
  if (!env._VOLTA_TOOL_RECURSION) return
  delete env._VOLTA_TOOL_RECURSION
  const folders = (env.PATH ?? '').split(delimiter)
  env.PATH = folders.filter(folder => !ADDED_BY_VOLTA.test(folder)).join(delimiter)
}

const ADDED_BY_NPM = /[\\/]node_modules[\\/]\.bin$|[\\/]node-gyp-bin$/
/**
 * Removes what npm has added to the environment for `npm start`. With it, each program that Orvo starts for the person would take
 * itself for a part of Orvo's own packages: `npm install` would use the settings of this start, and `tsc` would be Orvo's copy.
 */
export function leaveNpm(env = process.env): void {
  leaveVolta(env)
  if (!env.npm_lifecycle_event) return
  for (const name of Object.keys(env)) if (name.startsWith('npm_')) delete env[name]
  for (const name of ['INIT_CWD', 'NODE', 'COLOR']) delete env[name]
  // npm fills in an editor where the person has chosen none. Git would then ignore the one of the system.
  if (env.EDITOR === (process.platform === 'win32' ? `${env.SYSTEMROOT}\\notepad.exe` : 'vi'))
    delete env.EDITOR
  const folders = (env.PATH ?? '').split(delimiter)
  const first = folders.findIndex(folder => !isAbsolute(folder) || !ADDED_BY_NPM.test(folder))
  env.PATH = folders.slice(Math.max(0, first)).join(delimiter)
}

/** Variables by which programs find the terminal in which they run. */
const OF_TERMINAL = /^(GPG_TTY|TMUX|TMUX_PANE|STY|TERM_PROGRAM|TERM_PROGRAM_VERSION|TERM_SESSION_ID)$/
/**
 * Removes the variables by which programs find the terminal in which Orvo was started. GnuPG would ask for passphrases there, fzf and
 * agents would open panes in its tmux, git would ask in the window of VS Code, and on macOS each shell would save its history as that
 * of the window of Terminal.
 */
export function leaveTerminal(env = process.env): void {
  for (const name of Object.keys(env)) if (OF_TERMINAL.test(name)) delete env[name]
  if (env.VSCODE_GIT_ASKPASS_MAIN) delete env.GIT_ASKPASS
}

/** Sets `SHELL` to that of the person's account if it is missing, as terminals do. Scripts would otherwise run in `/bin/sh`. */
export function setOwnShell(env = process.env): void {
  if (process.platform === 'win32' || env.SHELL) return
  try {
    env.SHELL = userInfo().shell ?? '/bin/sh'
  } catch {
    // The account isn't in the system's list.
  }
}

const OWN = /^(ORVO_|VELMORA_|SIDECAR_PATH$)/

/**
 * The language for programs where none is set: macOS tells it to terminals only, and containers have none. Programs without one can't
 * print umlauts, and some shells don't even find files with such names.
 */
let language: string | undefined
function findLanguage(): string {
  if (process.platform !== 'darwin') return 'C.UTF-8'
  let chosen = ''
  try {
    chosen = execFileSync('defaults', ['read', '-g', 'AppleLocale'], { encoding: 'utf8' })
      .split('@')[0]!
      .trim()
  } catch {
    // The person has chosen no language.
  }
  return existsSync(`/usr/share/locale/${chosen}.UTF-8`) ? `${chosen}.UTF-8` : 'en_US.UTF-8'
}

/**
 * The environment for each program that belongs to the person: terminals, scripts, agents, git and its hooks, automations, editors
 * and browsers. Orvo's own variables are left out, because another Orvo that is started there would take them for its own.
 */
export function personEnvironment(env: NodeJS.ProcessEnv = process.env): Record<string, string> {
  const own = Object.entries(env).filter(([name, value]) => value !== undefined && !OWN.test(name))
  const known = Object.fromEntries(own) as Record<string, string>
  const hasLanguage = known.LC_ALL || known.LC_CTYPE || known.LANG
  if (process.platform !== 'win32' && !hasLanguage) known.LANG = language ??= findLanguage()
  return known
}

/**
 * The language in which the person has dates and numbers written, such as "de-DE". Undefined where the system tells programs in
 * another way than by variables.
 */
export function formatsLanguage(env = process.env): string | undefined {
  const [, language, country] =
    /^([a-z]{2,3})(?:_([A-Z]{2}))?(?![a-z])/.exec(env.LC_ALL || env.LC_TIME || env.LANG || '') ?? []
  return country ? `${language}-${country}` : language
}
